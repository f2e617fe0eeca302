import type { AppWindow, Desktop, DesktopOptions, Overlay, Size } from '../types.ts';

/** About what the frame takes of an ordinary window. */
const TITLE_BAR_HEIGHT = 32;

/** On X11 the window is put into a holder of our own; anywhere else it stays an ordinary small window. */
export async function createOverlay(
  desktop: Desktop,
  { isHeadless, site }: DesktopOptions,
  title: string,
  size: Size,
): Promise<Overlay> {
  async function open(): Promise<AppWindow> {
    const window = await desktop.createWindow({ title, bounds: size });
    // The window system knows a window by its title, which the first page may have lost while it was still loading.
    await window.load(`${site.blankPath}?overlay`);
    await window.setTitle(title);
    return window;
  }

  if (isHeadless || process.platform !== 'linux' || !process.env.DISPLAY) return asOrdinaryWindow(await open());
  const { prepareHolder } = await import('./holder-x11.ts');
  const holder = await prepareHolder(desktop.processId);
  const window = await open().catch((error: unknown) => {
    holder.dispose();
    throw error;
  });
  try {
    return await holder.hold(window, desktop, title);
  } catch (error) {
    console.warn('[runtime] Could not cut the window out, so it keeps its frame:', error);
    return asOrdinaryWindow(window);
  }
}

async function asOrdinaryWindow(window: AppWindow): Promise<Overlay> {
  await window.hide();
  let wanted = window.normalBounds;
  return {
    window,
    isCutOut: false,
    setBounds(bounds) {
      wanted = { ...bounds, y: bounds.y - TITLE_BAR_HEIGHT, height: bounds.height + TITLE_BAR_HEIGHT };
      return window.setBounds(wanted);
    },
    // A hidden window comes back where it was.
    show: () => window.show().then(() => window.setBounds(wanted)),
    hide: window.hide,
    setShape() {},
    getPointer: async () => undefined,
  };
}
