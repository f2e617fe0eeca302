import { useTranslation } from 'react-i18next';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { Switch } from '../../../base/kit/index.ts';
import { useCrossSessionMessageSetting } from '../../../state/settings/cross-session-setting.ts';

export function CrossSessionRow() {
  const { t } = useTranslation();
  const { enabled, setEnabled } = useCrossSessionMessageSetting();
  const change = (isOn: boolean) => setEnabled(isOn).catch(toastFailure('settings.crossSessionMessageUpdateFailed'));
  return (
    <SettingRow label={t('settings.crossSessionMessage')} description={t('settings.crossSessionMessageDesc')}>
      {(id) => <Switch id={id} checked={enabled} onChange={change} />}
    </SettingRow>
  );
}
