/*
 * Hides and shows a window by keeping the function that undoes the hiding: while `reveal` is set,
 * the window counts as hidden. Both actions pass through one queue, so a show that follows a hide
 * sees its outcome. Where native hiding is not possible the window is minimised instead, and
 * `show` undoes that as well.
 */
import { ignoreIfGone } from '../browser/connection.ts';
import { createSerialQueue } from '../waiting.ts';
import type { HideNatively } from './hide-natively.ts';
import type { Placement } from './placement.ts';

interface HiddenWindow {
  processId: number;
  isHeadless: boolean;
  getTitle(): Promise<string>;
}

/** The browser has no hidden state for a window, so the window system is asked. */
export function createVisibility(window: HiddenWindow, placement: Placement) {
  const enqueue = createSerialQueue();
  let reveal: (() => Promise<void>) | undefined;

  async function hideNatively(): ReturnType<HideNatively> {
    // Nothing is on a screen here, so a function that does nothing merely marks the window as
    // hidden.
    if (window.isHeadless) return async () => {};
    try {
      const hide = await loadNativeHiding();
      return await hide?.(window.processId, await window.getTitle());
    } catch (error) {
      console.warn('[runtime] Could not hide the window, so it is minimised:', error);
      return undefined;
    }
  }

  return {
    isHidden: () => reveal !== undefined,
    hide: () =>
      enqueue(async () => {
        if (reveal) return;
        // Set before the hiding starts, so that a look already under way does not record what it
        // reads of a hidden window.
        placement.isPaused = true;
        reveal = await hideNatively();
        if (reveal) return;
        placement.isPaused = false;
        await placement.setState('minimized');
      }),
    show: () =>
      enqueue(async () => {
        if (reveal) {
          const { state } = placement;
          await reveal();
          // Cleared only after success: if `reveal` throws, the window still counts as hidden.
          reveal = undefined;
          // The window manager takes it for a new window, and places it anew.
          await (state === 'maximized' ? placement.setState(state) : placement.putBack()).catch(ignoreIfGone);
          placement.isPaused = false;
        }
        await placement.unminimize();
      }),
  };
}

async function loadNativeHiding(): Promise<HideNatively | undefined> {
  if (process.platform === 'win32') return (await import('./hide-windows.ts')).hideOnWindows;
  if (process.platform === 'linux' && process.env.DISPLAY) return (await import('./x11.ts')).hideOnX11;
  return undefined;
}
