import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { SuccessAnswer } from '../../../../common/records/host-answer.ts';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { Section, SettingRow } from '../../../base/forms/Section.tsx';
import { Alert, Button, dialog, Switch, toast } from '../../../base/kit/index.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';

const { application } = ipcBridge;

export function BrowserDataSettings() {
  const { t } = useTranslation();
  const { data: status, mutate } = useSWR('system.cdp', async () => (await application.getCdpStatus.invoke()).data);

  async function tellOutcome(call: Promise<SuccessAnswer<unknown>>, doneText: string, failedText: string) {
    const { success, msg } = await call.catch((error: unknown) => ({ success: false, msg: getErrorMessage(error) }));
    if (success) toast.success(doneText);
    else toast.error(msg || failedText);
  }

  async function setEnabled(enabled: boolean): Promise<void> {
    const saving = application.updateCdpConfig.invoke({ enabled });
    await tellOutcome(
      saving,
      t('settings.browserData.agentControlSaved'),
      t('settings.browserData.agentControlFailed'),
    );
    await mutate();
  }

  async function restart(): Promise<void> {
    if ((await application.restart.invoke()).manualRestartRequired) toast.info(t('settings.restartManualRequired'));
  }

  function askToClear(): void {
    const [doneText, failedText] = [t('settings.browserData.clearSuccess'), t('settings.browserData.clearFailed')];
    dialog.confirm({
      title: t('settings.browserData.clearConfirmTitle'),
      content: t('settings.browserData.clearConfirmContent'),
      okText: t('settings.browserData.clearLabel'),
      cancelText: t('common.cancel'),
      okButtonProps: { danger: true },
      onOk: () => tellOutcome(application.clearBrowserData.invoke(), doneText, failedText),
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
      {status && status.configEnabled !== status.enabled && (
        <Alert
          type="warning"
          showIcon
          title={t('settings.browserData.agentControlRestartRequired')}
          action={
            <Button size="small" onClick={() => restart().catch(toastFailure('common.failed'))}>
              {t('settings.restartNow')}
            </Button>
          }
        />
      )}
      <SettingRow label={t('settings.browserData.clearLabel')} description={t('settings.browserData.clearDesc')}>
        <Button danger onClick={askToClear}>
          {t('common.clear')}
        </Button>
      </SettingRow>
    </Section>
  );
}
