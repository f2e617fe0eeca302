import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { SuccessAnswer } from '../../../../common/records/host-answer.ts';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { leaveApplication } from '../../../base/forms/unsaved.ts';
import { Alert, Button, toast } from '../../../base/kit/index.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { restartApplication } from './restart.ts';

/** Two sections of the page show the same setting: to people as a permission, to developers as an address. */

const { application } = ipcBridge;

export function useAgentControl(savedKey: string, failedKey: string) {
  const { t } = useTranslation();
  const { data: status, mutate } = useSWR('system.cdp', async () => (await application.getCdpStatus.invoke()).data);

  async function setEnabled(enabled: boolean): Promise<void> {
    await tellOutcome(application.updateCdpConfig.invoke({ enabled }), t(savedKey), t(failedKey));
    await mutate();
  }

  return { status, setEnabled, needsRestart: status !== undefined && status.configEnabled !== status.enabled };
}

export async function tellOutcome(call: Promise<SuccessAnswer<unknown>>, doneText: string, failedText: string) {
  const { success, msg } = await call.catch((error: unknown) => ({ success: false, msg: getErrorMessage(error) }));
  if (success) toast.success(doneText);
  else toast.error(msg || failedText);
}

export function RestartNotice({ text }: { text: string }) {
  const { t } = useTranslation();
  return (
    <Alert
      type="warning"
      showIcon
      title={text}
      action={
        <Button
          size="small"
          onClick={() => leaveApplication(() => restartApplication().catch(toastFailure('common.failed')))}
        >
          {t('settings.restartNow')}
        </Button>
      }
    />
  );
}
