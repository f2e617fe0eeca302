import { promisify } from 'node:util';
import type { AppWindow, Bounds, Desktop, Overlay } from '../types.ts';
import { catchNextWindow, type Display, openDisplay, withdrawWindow } from '../window/x11.ts';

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
 * The holder lives as long as its connection to the display, and so cannot outlive even a killed application. It takes
 * in the next window that the browser creates even before that is mapped: seen, it would flash and take the keyboard.
 */
export async function prepareHolder(processId: number) {
  const display = await openDisplay();
  const { client, root } = display;
  const holder = client.AllocID();
  client.CreateWindow(holder, root, 0, 0, 1, 1);
  const catching = catchNextWindow(display, processId, (window) => client.ReparentWindow(window, holder, 0, 0));

  return {
    dispose: display[Symbol.dispose],
    /** Rejects when the window cannot be held. It is then like any other. */
    async hold(window: AppWindow, desktop: Desktop, title: string): Promise<Overlay> {
      const caught = catching.stop();
      try {
        const inner = caught ?? (await withdrawWindow(display, processId, title));
        if (!inner) throw new Error('The window was not found');
        return await shapeHolder({ display, holder, inner }, window, desktop);
      } catch (error) {
        if (caught) client.ReparentWindow(caught, root, 0, 0);
        display[Symbol.dispose]();
        throw error;
      }
    },
  };
}

interface Holder {
  display: Display;
  holder: number;
  inner: number;
}

async function shapeHolder({ display, holder, inner }: Holder, window: AppWindow, desktop: Desktop): Promise<Overlay> {
  const { client, root } = display;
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

  const setProperty = (name: number, type: number, words: number[]) =>
    client.ChangeProperty(0, holder, name, type, 32, Buffer.from(Uint32Array.from(words).buffer));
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
}
