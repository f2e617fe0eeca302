import { promisify } from 'node:util';
import type { AppWindow, Bounds, Desktop, Overlay } from '../types.ts';
import { openDisplay, withdrawWindow } from '../window/x11.ts';

const PROPERTY_TYPES = { ATOM: 4, WM_HINTS: 35, WM_SIZE_HINTS: 41 };
const STATES = [
  '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_SKIP_TASKBAR',
  '_NET_WM_STATE_SKIP_PAGER',
  '_NET_WM_STATE_STICKY',
];
const NO_DECORATIONS = [2, 0, 0, 0, 0];
const TAKES_NO_KEYBOARD = [1, 0, 0, 0, 0, 0, 0, 0, 0];
const PLACED_BY_USER = [3, ...Array.from({ length: 17 }, () => 0)];
const SHAPE = { set: 0, bounding: 0, input: 2 };

/**
 * The browser wipes the shape of its own window at every move, so that window goes into one of ours, which is shaped.
 * The holder lives as long as its connection to the display, and so cannot outlive even a killed application.
 */
export async function holdOnX11(window: AppWindow, desktop: Desktop, title: string): Promise<Overlay> {
  const display = await openDisplay();
  const { client, root } = display;
  try {
    const inner = await withdrawWindow(display, desktop.processId, title);
    if (!inner) throw new Error('The window was not found');
    const shape = await promisify(client.require.bind(client))('shape');
    const [motif, state, ...states] = await Promise.all([
      display.atom('_MOTIF_WM_HINTS'),
      display.atom('_NET_WM_STATE'),
      ...STATES.map(display.atom),
    ]);
    // The browser counts in points, X in pixels.
    const scale =
      display.widthPx / Math.max(...(await desktop.getDisplays()).map(({ bounds }) => bounds.x + bounds.width));
    const toPixels = ({ x, y, width, height }: Bounds) => {
      const [left = 0, top = 0, right = 0, bottom = 0] = [x, y, x + width, y + height].map((points) =>
        Math.round(points * scale),
      );
      return [left, top, right - left, bottom - top] as const;
    };

    const holder = client.AllocID();
    const setProperty = (name: number, type: number, words: number[]) =>
      client.ChangeProperty(0, holder, name, type, 32, Buffer.from(Uint32Array.from(words).buffer));
    client.CreateWindow(holder, root, 0, 0, 1, 1);
    setProperty(motif, motif, NO_DECORATIONS);
    setProperty(PROPERTY_TYPES.WM_HINTS, PROPERTY_TYPES.WM_HINTS, TAKES_NO_KEYBOARD);
    setProperty(await display.atom('WM_NORMAL_HINTS'), PROPERTY_TYPES.WM_SIZE_HINTS, PLACED_BY_USER);
    client.ReparentWindow(inner, holder, 0, 0);
    client.MapWindow(inner);
    window.on('closed', display[Symbol.dispose]);

    let isShown = false;
    const whileOpen = (work: () => void) => (window.isClosed ? undefined : work());
    return {
      window,
      isCutOut: true,
      setBounds: async (bounds) =>
        whileOpen(() => {
          const [x, y, width, height] = toPixels(bounds);
          client.MoveResizeWindow(holder, x, y, width, height);
          client.MoveResizeWindow(inner, 0, 0, width, height);
        }),
      setShape: (visible, clickable) =>
        whileOpen(() => {
          shape.Rectangles(SHAPE.set, SHAPE.bounding, holder, 0, 0, visible.map(toPixels));
          shape.Rectangles(SHAPE.set, SHAPE.input, holder, 0, 0, [toPixels(clickable)]);
        }),
      show: async () =>
        whileOpen(() => {
          // The window manager forgets the states of a window that was withdrawn.
          if (!isShown) setProperty(state, PROPERTY_TYPES.ATOM, states);
          isShown = true;
          client.MapWindow(holder);
        }),
      hide: async () =>
        whileOpen(() => {
          isShown = false;
          client.UnmapWindow(holder);
        }),
      async getPointer() {
        if (window.isClosed) return undefined;
        const { rootX, rootY } = await promisify(client.QueryPointer.bind(client))(root);
        return { x: rootX / scale, y: rootY / scale };
      },
    };
  } catch (error) {
    display[Symbol.dispose]();
    throw error;
  }
}
