import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { TrayEventDetails } from '../../../common/host-interface.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import type { AppWindow } from '../../../runtime/index.ts';
import type { BackendEar } from '../../backend/events/events.ts';
import type { Preferences } from '../../backend/preferences/preferences.ts';
import { logFailure } from '../../base/log/failures.ts';
import { resolveUpdateFeedUrl } from '../../services/updates/feed.ts';
import type { Pet } from '../pet/pet.ts';
import type { MainWindow } from '../window/main-window.ts';
import type { TrayIcon } from './icon.ts';

interface CloseToTrayOptions {
  mainWindow: MainWindow;
  preferences: Preferences;
  ear: BackendEar;
  pet: Pick<Pet, 'showPetWindow' | 'resizePetWindow'>;
  /** Whether a window that would close for good has to stay for now. */
  holdClose(window: AppWindow): boolean;
  restart(): void;
  quit(): void;
}

export type CloseToTray = ReturnType<typeof createCloseToTray>;

/**
 * While it is on there is a tray icon, and closing the window only hides it. On a desktop without a tray nothing could
 * bring it back, or quit the application, so there a close stays a close.
 */
export function createCloseToTray({ mainWindow, preferences, ear, pet, holdClose, restart, quit }: CloseToTrayOptions) {
  const failed = logFailure('[Tray] Action failed:');
  let isOn = false;
  let icon: TrayIcon | undefined;
  const enqueue = createSerialQueue();

  const hasIcon = () => icon?.isShown() === true;

  function showAndSend<Name extends keyof TrayEventDetails>(name: Name, detail?: TrayEventDetails[Name]): void {
    mainWindow.show().then((window) => window.send(name, detail), failed);
  }

  const actions = {
    show: () => void mainWindow.show().catch(failed),
    hide: () => void mainWindow.get()?.hide().catch(failed),
    toggle() {
      const window = mainWindow.get();
      if (window?.isVisible && window.state !== 'minimized') actions.hide();
      else actions.show();
    },
    newChat: () => showAndSend('tray:navigate-to-guid'),
    openChat: (id: string) => showAndSend('tray:navigate-to-conversation', { conversation_id: id }),
    pauseAll: () => showAndSend('tray:pause-all-tasks'),
    checkUpdate: resolveUpdateFeedUrl() ? () => showAndSend('tray:check-update') : undefined,
    showPet: () => void pet.showPetWindow().catch(failed),
    resizePet: (px: number) => void pet.resizePetWindow(px).catch(failed),
    restart,
    quit,
  };

  /** Changes take turns, or a quick on and off would leave an icon behind. */
  function apply(next: boolean): Promise<void> {
    isOn = next;
    return enqueue(updateTray).catch(logFailure('[Tray] Failed to create tray:'));
  }

  async function updateTray(): Promise<void> {
    if (isOn) {
      await mainWindow.get()?.setCloseGuard(true);
      const { startTrayIcon } = await import('./icon.ts');
      icon ??= await startTrayIcon(actions, preferences.readLanguage, ear);
    } else {
      const stopping = icon?.stop();
      icon = undefined;
      await stopping;
    }
  }

  mainWindow.events.on('created', (window) => {
    if (isOn) window.setCloseGuard(true).catch(failed);
    window.on('close', (event) => {
      const isHidden = isOn && hasIcon();
      if (isHidden || holdClose(window)) event.preventDefault();
      if (isHidden) window.hide().catch(failed);
    });
  });

  ipcBridge.systemSettings.getCloseToTray.provider(preferences.readCloseToTraySetting);
  ipcBridge.systemSettings.hasTrayIcon.provider(() => enqueue(async () => hasIcon()));
  ipcBridge.systemSettings.setCloseToTray.provider(async ({ enabled }) => {
    await preferences.writeCloseToTraySetting(enabled);
    await apply(enabled);
  });

  return {
    apply,
    openChat: actions.openChat,
    /** Whether the person can reach the application without a window. */
    hasIcon,
    closeWindow: (window: AppWindow) => (isOn && hasIcon() ? window.hide() : window.close()),
  };
}
