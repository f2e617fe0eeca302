import { ipcBridge } from '../../common/api/ipc-bridge.ts';
import { getHostApi } from '../../common/host-interface.ts';
import { createStore } from '../utils/store.ts';

export const FONT_SCALE_DEFAULT = 0.95;
export const FONT_SCALE_MIN = 0.8;
export const FONT_SCALE_MAX = 1.3;
export const FONT_SCALE_STEP = 0.05;

/** The zoom of the desktop window, which the host applies and stores. */
export const fontScaleStore = createStore(FONT_SCALE_DEFAULT);

let lastChange = Promise.resolve();

export function clampFontScale(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return FONT_SCALE_DEFAULT;
  return Math.min(FONT_SCALE_MAX, Math.max(FONT_SCALE_MIN, value));
}

export async function loadFontScale(): Promise<void> {
  if (!getHostApi()) return;
  try {
    fontScaleStore.set(clampFontScale(await ipcBridge.application.getZoomFactor.invoke()));
  } catch (error) {
    console.error('Failed to fetch zoom factor:', error);
  }
}

/** Quick changes reach the host one after the other, in the order made. */
export function setFontScale(value: number): Promise<void> {
  const factor = clampFontScale(value);
  fontScaleStore.set(factor);
  lastChange = lastChange.then(() => sendFontScale(factor));
  return lastChange;
}

async function sendFontScale(factor: number): Promise<void> {
  if (!getHostApi()) return;
  try {
    const applied = await ipcBridge.application.setZoomFactor.invoke({ factor });
    // A later change that is waiting for its turn stays on show.
    if (fontScaleStore.get() === factor) fontScaleStore.set(clampFontScale(applied));
  } catch (error) {
    console.error('Failed to set zoom factor:', error);
    await loadFontScale();
  }
}
