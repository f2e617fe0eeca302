import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { clampFontScale, FONT_SCALE_DEFAULT } from '../../../common/font-scale.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { isDesktopApp } from '../platform/platform.ts';
import { createStore } from '../react/store.ts';

/** The zoom of the desktop window, which the host applies and stores. */
export const fontScaleStore = createStore(FONT_SCALE_DEFAULT);

const enqueue = createSerialQueue();

/** Keeps the store at the host's factor, until the returned function is called. */
export function watchFontScale(): () => void {
  void loadFontScale();
  return ipcBridge.application.zoomFactorChanged.on(({ factor }) => fontScaleStore.set(clampFontScale(factor)));
}

async function loadFontScale(): Promise<void> {
  if (!isDesktopApp()) return;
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
  return enqueue(() => sendFontScale(factor));
}

async function sendFontScale(factor: number): Promise<void> {
  if (!isDesktopApp()) return;
  try {
    const applied = await ipcBridge.application.setZoomFactor.invoke({ factor });
    // A later change that is waiting for its turn stays on show.
    if (fontScaleStore.get() === factor) fontScaleStore.set(clampFontScale(applied));
  } catch (error) {
    console.error('Failed to set zoom factor:', error);
    await loadFontScale();
  }
}
