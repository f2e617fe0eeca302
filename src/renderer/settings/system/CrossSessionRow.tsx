/*
 * Shows one switch for cross-session messages, with its value and setter both taken from a shared
 * hook.
 */
import { useTranslation } from 'react-i18next';
import { Switch } from '../../kit/index.ts';
import { useCrossSessionMessageSetting } from '../../notifications/cross-session-setting.ts';
import { toastFailure } from '../parts/feedback.ts';
import { SettingRow } from '../parts/Section.tsx';

export function CrossSessionRow() {
  const { t } = useTranslation();
  const { enabled, setEnabled } = useCrossSessionMessageSetting();
  // toastFailure is called at once with the text's key, and the function it returns handles the
  // rejection.
  const change = (isOn: boolean) => setEnabled(isOn).catch(toastFailure('settings.crossSessionMessageUpdateFailed'));
  return (
    <SettingRow label={t('settings.crossSessionMessage')} description={t('settings.crossSessionMessageDesc')}>
      {(id) => <Switch id={id} checked={enabled} onChange={change} />}
    </SettingRow>
  );
}
