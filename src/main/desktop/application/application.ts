import { join } from 'node:path';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Lifecycle } from '../../../runtime/index.ts';
import { getPlatformFolder } from '../../base/platform/folders.ts';
import type { HostStorage } from '../../base/storage/storage.ts';
import type { MainWindow } from '../window/main-window.ts';
import { findDeepLink } from './deep-links.ts';
import { START_ON_BOOT_ARG } from './start-on-boot.ts';

const HOME_SUBFOLDERS = new Map([
  ['desktop', 'Desktop'],
  ['downloads', 'Downloads'],
]);

export function provideApplication(lifecycle: Lifecycle, mainWindow: MainWindow, storage: HostStorage): void {
  const { application } = ipcBridge;

  application.restart.provider(() => {
    lifecycle.relaunch({ without: isForOneLaunch });
    // The answer leaves before the window closes.
    setImmediate(() => lifecycle.quit());
    return { manualRestartRequired: false };
  });

  application.isDevToolsOpened.provider(() => mainWindow.get()?.isDevtoolsOpen ?? false);
  application.openDevTools.provider(() => {
    const window = mainWindow.get();
    return window?.setDevtoolsOpen(!window.isDevtoolsOpen) ?? false;
  });

  application.getPath.provider(({ name }) => join(getPlatformFolder('home'), HOME_SUBFOLDERS.get(name) ?? ''));
  application.updateSystemInfo.provider(storage.updateSystemDir);

  application.getZoomFactor.provider(mainWindow.zoom.getFactor);
  application.setZoomFactor.provider(({ factor }) => mainWindow.zoom.setFactor(factor));

  application.writeRendererLog.provider(({ level, tag, message, data }) => {
    const write = level === 'error' || level === 'warn' || level === 'debug' ? console[level] : console.info;
    write('%s', `[Renderer:${tag}] ${message}`, ...(data === undefined ? [] : [data]));
  });
}

/** A successor would follow the link again, or come up hidden. */
export function isForOneLaunch(argument: string): boolean {
  return argument === START_ON_BOOT_ARG || findDeepLink([argument]) !== undefined;
}
