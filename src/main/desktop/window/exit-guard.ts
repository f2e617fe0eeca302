import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { AppWindow } from '../../../runtime/index.ts';
import { logFailure } from '../../base/log/failures.ts';

/** A page that hangs, or is just being loaded, keeps nobody from leaving. */
const ANSWER_LIMIT_MS = 5_000;

/**
 * Before the person ends the application, they are asked about unsaved work in the window and in its web pages. The end
 * of their session is a signal and never comes here, where it would wait for an answer that nobody gives.
 */
export function createExitGuard(getWindow: () => AppWindow | undefined, holdsWebWork: () => Promise<boolean>) {
  const { application } = ipcBridge;
  const allowed = new WeakSet<AppWindow>();
  let isNeeded = false;
  let leave: (() => unknown) | undefined;
  let silence: NodeJS.Timeout | undefined;

  const findWebWork = async () =>
    (await holdsWebWork().catch(logFailure('[Orvel Rure] Failed to ask web pages:'))) === true;

  function guard(): void {
    isNeeded = true;
    getWindow()?.setCloseGuard(true).catch(logFailure('[Orvel Rure] Failed to guard the window:'));
  }

  async function leaveWhenAllowed(next: () => unknown): Promise<void> {
    if (!isNeeded || !getWindow()) return void next();
    const hasWebWork = await findWebWork();
    leave = next;
    clearTimeout(silence);
    silence = setTimeout(next, ANSWER_LIMIT_MS);
    application.exitAsked.emit({ hasWebWork });
  }

  application.answerExit.provider(async ({ isAllowed }) => {
    clearTimeout(silence);
    if (isAllowed) leave?.();
    else await getWindow()?.show();
  });
  application.hasWebWork.provider(findWebWork);
  application.guardExit.provider(guard);

  return {
    /** From the first time on that there may be something to ask about. */
    guard,
    leaveWhenAllowed,
    /** Whether the window has to stay for now. It closes by itself when that is allowed. */
    holdClose(window: AppWindow): boolean {
      if (!isNeeded || allowed.has(window)) return false;
      void leaveWhenAllowed(() => {
        allowed.add(window);
        window.close().catch(logFailure('[Orvel Rure] Failed to close the window:'));
      });
      return true;
    },
  };
}
