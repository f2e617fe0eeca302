/*
 * Keeps one zoom factor and applies it to the latest window that was set up. Shortcuts and outside
 * callers both go through setFactor, which limits the value, zooms the window and then stores the
 * factor. A window made later starts with the factor held here.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { clampFontScale, FONT_SCALE_DEFAULT, FONT_SCALE_STEP } from '../../../common/font-scale.ts';
import type { AppWindow, KeyInput } from '../../../runtime/index.ts';
import { logFailure } from '../../base/log/failures.ts';
import type { JsonStore } from '../../base/storage/json-store.ts';

const ZOOM_KEY = 'ui.zoomFactor';

type ZoomAction = 'zoomIn' | 'zoomOut' | 'resetZoom';

/** The one zoom factor of the application. */
export function createZoom(config: JsonStore) {
  let factor = clampFontScale(config.getSync(ZOOM_KEY));
  let zoomedWindow: AppWindow | undefined;

  /** Answers the factor that was really applied. */
  async function setFactor(wanted: number): Promise<number> {
    const applied = clampFontScale(wanted);
    factor = applied;
    await zoomedWindow?.setZoom(applied);
    // A failed write is only logged: the factor still holds for this run.
    await config.set(ZOOM_KEY, factor).catch(logFailure('[ApplicationBridge] Failed to persist zoom factor:'));
    return applied;
  }

  function setupZoomForWindow(window: AppWindow): Promise<void> {
    zoomedWindow = window;
    window.on('shortcut', (input) => {
      const action = getZoomShortcutAction(input);
      if (!action) return;
      // A step may lead past the limits here, since setFactor clamps the result.
      const next = {
        zoomIn: factor + FONT_SCALE_STEP,
        zoomOut: factor - FONT_SCALE_STEP,
        resetZoom: FONT_SCALE_DEFAULT,
      }[action];
      // Not awaited, yet the event below carries the new factor, because setFactor assigns it
      // before its first await.
      setFactor(next).catch(logFailure('[Orvel Rure] Failed to zoom:'));
      ipcBridge.application.zoomFactorChanged.emit({ factor });
    });
    return window.setZoom(factor);
  }

  return { getFactor: () => factor, setFactor, setupZoomForWindow };
}

export function getZoomShortcutAction(input: KeyInput, platform = process.platform): ZoomAction | undefined {
  const { key, code } = input;
  // While an input method is composing, keys belong to the text. Alt is refused as well, even
  // together with the right modifier.
  if (input.isComposing || input.alt || !(platform === 'darwin' ? input.meta : input.control)) return undefined;
  if (key === '+' || key === '=') return 'zoomIn';
  if (key === '-' || key === '_') return 'zoomOut';
  // With Num Lock off the keypad's 0 is Insert, and Control with Insert copies.
  if (key === '0' || (code === 'Numpad0' && key !== 'Insert')) return 'resetZoom';
  // The key was tried first; the physical code helps where the keypad reports another character.
  if (code === 'NumpadAdd') return 'zoomIn';
  return code === 'NumpadSubtract' ? 'zoomOut' : undefined;
}
