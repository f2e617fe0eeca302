import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { AppWindow } from '../../../runtime/index.ts';
import { logFailure } from '../../base/log/failures.ts';

/** Before the window closes, the person is asked about web pages that hold unsaved work. */
export function createCloseGuard(holdsWork: () => Promise<boolean>) {
  const allowed = new WeakSet<AppWindow>();
  let held: AppWindow | undefined;

  async function closeAnyway(window = held): Promise<void> {
    if (!window) return;
    allowed.add(window);
    await window.close();
  }

  async function look(window: AppWindow): Promise<void> {
    held = window;
    const mustAsk = await holdsWork().catch(logFailure('[Orvel Rure] Failed to ask the web pages:'));
    if (mustAsk) ipcBridge.application.closeHeld.emit();
    else await closeAnyway(window);
  }

  ipcBridge.application.closeAnyway.provider(() => closeAnyway());

  /** Whether the window has to stay for now. It closes by itself when there is nothing to ask. */
  return function holdClose(window: AppWindow): boolean {
    if (allowed.has(window)) return false;
    look(window).catch(logFailure('[Orvel Rure] Failed to close the window:'));
    return true;
  };
}
