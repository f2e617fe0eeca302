import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Preferences } from '../../backend/preferences/preferences.ts';
import { logFailure } from '../../base/log/failures.ts';
import { getPlatformServices } from '../../base/platform/services.ts';
import type { MainWindow } from '../window/main-window.ts';

/** Desktop notifications that lead back to their conversation. */
export function provideNotifications(mainWindow: MainWindow, preferences: Preferences): void {
  ipcBridge.notification.show.provider(async ({ title, body, conversation_id }) => {
    if (!(await preferences.readNotificationsEnabled())) {
      return console.info('[Notification] Skipped: notifications are disabled in settings');
    }
    if (mainWindow.get()?.isFocused) return console.info('[Notification] Skipped: main window is focused');

    function onClick(): void {
      mainWindow
        .show()
        .then(() => ipcBridge.notification.clicked.emit({ conversation_id }))
        .catch(logFailure('[Notification] Failed to show the window:'));
    }
    try {
      const isSupported = await getPlatformServices().notification.send({ title, body, onClick });
      console.info(`[Notification] show() called (isSupported=${isSupported})`);
    } catch (error) {
      console.error('[Notification] Error creating notification:', error);
    }
  });
}
