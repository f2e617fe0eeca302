import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { Section, SettingRow } from '../../../base/forms/Section.tsx';
import { Button, dialog, Switch } from '../../../base/kit/index.ts';
import { RestartNotice, tellOutcome, useAgentControl } from './agent-control.tsx';

export function BrowserDataSettings() {
  const { t } = useTranslation();
  const { status, setEnabled, needsRestart } = useAgentControl(
    'settings.browserData.agentControlSaved',
    'settings.browserData.agentControlFailed',
  );

  function askToClear(): void {
    const [doneText, failedText] = [t('settings.browserData.clearSuccess'), t('settings.browserData.clearFailed')];
    dialog.confirm({
      title: t('settings.browserData.clearConfirmTitle'),
      content: t('settings.browserData.clearConfirmContent'),
      okText: t('settings.browserData.clearLabel'),
      cancelText: t('common.cancel'),
      okButtonProps: { danger: true },
      onOk: () => tellOutcome(ipcBridge.application.clearBrowserData.invoke(), doneText, failedText),
    });
  }

  return (
    <Section title={t('settings.browserData.title')}>
      <SettingRow
        label={t('settings.browserData.agentControlLabel')}
        description={t('settings.browserData.agentControlDesc')}
      >
        {(id) => <Switch id={id} checked={status?.configEnabled ?? false} disabled={!status} onChange={setEnabled} />}
      </SettingRow>
      {needsRestart && <RestartNotice text={t('settings.browserData.agentControlRestartRequired')} />}
      <SettingRow label={t('settings.browserData.clearLabel')} description={t('settings.browserData.clearDesc')}>
        <Button danger onClick={askToClear}>
          {t('common.clear')}
        </Button>
      </SettingRow>
    </Section>
  );
}
