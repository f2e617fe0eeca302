import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { CloseToTray } from '../tray/close-to-tray.ts';
import type { MainWindow } from '../window/main-window.ts';

export function provideWindowControls(mainWindow: MainWindow, closeToTray: CloseToTray): void {
  const { windowControls } = ipcBridge;
  windowControls.minimize.provider(() => mainWindow.get()?.minimize());
  windowControls.maximize.provider(() => mainWindow.get()?.maximize());
  windowControls.unmaximize.provider(() => mainWindow.get()?.restore());
  windowControls.isMaximized.provider(() => mainWindow.get()?.state === 'maximized');
  windowControls.close.provider(async () => {
    const window = mainWindow.get();
    if (window) await closeToTray.closeWindow(window);
  });
}
