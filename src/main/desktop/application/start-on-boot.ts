import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { errorMessage } from '../../../common/values.ts';
import { isLoginItemEnabled, setLoginItem } from '../../../runtime/index.ts';
import { hasCommand } from '../../base/launch/flags.ts';
import { getLauncher, installation } from '../../base/platform/installation.ts';

export const START_ON_BOOT_ARG = '--start-on-boot';
const START_ON_BOOT_UNSUPPORTED_MESSAGE = 'Start on boot is only available in packaged macOS and Windows apps.';

const { isPackaged } = installation;
const { platform } = process;
const isSupported = isPackaged && (platform === 'darwin' || platform === 'win32');

export function wasLaunchedAtLogin(): boolean {
  return isSupported && hasCommand(START_ON_BOOT_ARG);
}

export function provideStartOnBoot(): void {
  ipcBridge.application.getStartOnBootStatus.provider(() => answerStatus().catch(answerFailure));
  ipcBridge.application.setStartOnBoot.provider(async ({ enabled }) => {
    if (!isSupported) return { ...(await answerStatus()), success: false, msg: START_ON_BOOT_UNSUPPORTED_MESSAGE };
    return setLoginItem(getLauncher(START_ON_BOOT_ARG), enabled).then(answerStatus).catch(answerFailure);
  });
}

async function answerStatus() {
  const enabled = isSupported && (await isLoginItemEnabled(installation.appId));
  return { success: true, data: { supported: isSupported, enabled, isPackaged, platform } };
}

function answerFailure(error: unknown) {
  return { success: false, msg: errorMessage(error) };
}
