import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isLoginItemEnabled, setLoginItem } from '../../../runtime/index.ts';
import { answerSuccess } from '../../base/bridge/ok-answer.ts';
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
  ipcBridge.application.getStartOnBootStatus.provider(() => answerSuccess(readStatus));
  ipcBridge.application.setStartOnBoot.provider(async ({ enabled }) => {
    if (!isSupported) return { success: false, data: await readStatus(), msg: START_ON_BOOT_UNSUPPORTED_MESSAGE };
    return answerSuccess(() => setLoginItem(getLauncher(START_ON_BOOT_ARG), enabled).then(readStatus));
  });
}

async function readStatus() {
  const enabled = isSupported && (await isLoginItemEnabled(installation.appId));
  return { supported: isSupported, enabled, isPackaged, platform };
}
