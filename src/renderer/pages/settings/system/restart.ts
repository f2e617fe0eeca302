import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { toast } from '../../../base/kit/index.ts';
import { i18n } from '../../../base/language/i18n.ts';

export async function restartApplication(): Promise<void> {
  const { manualRestartRequired } = await ipcBridge.application.restart.invoke();
  if (manualRestartRequired) toast.info(i18n.t('settings.restartManualRequired'));
}
