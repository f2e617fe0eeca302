/*
 * Hides a window on X11 by withdrawing it from the window manager, and maps it again to bring it
 * back. Windows are found through the properties that the window manager and the browser write:
 * the list on the root window, then process id and title. Requests to the X server don't tell when
 * the window manager has acted on them, so the code polls that list after each change, for a
 * limited time. A second way in watches for windows being created, to catch one before it is
 * shown.
 */
import { createRequire } from 'node:module';
import { promisify } from 'node:util';
import { pollUntil } from '../waiting.ts';
import type { HideNatively } from './hide-natively.ts';

type Callback<Value> = (error: Error | null, value: Value) => void;
type Rectangle = readonly [x: number, y: number, width: number, height: number];

/** The part of the library that we use; it brings no types. */
interface Client {
  InternAtom(onlyIfExists: boolean, name: string, callback: Callback<number>): void;
  GetProperty(
    remove: 0,
    window: number,
    name: number,
    type: 0,
    offset: 0,
    length: number,
    callback: Callback<{ data: Buffer }>,
  ): void;
  MapWindow(window: number): void;
  UnmapWindow(window: number): void;
  SendEvent(destination: number, propagate: 0, mask: number, event: Buffer): void;
  on(name: 'event', listener: (event: CreationEvent) => void): void;
  ChangeWindowAttributes(window: number, values: { eventMask: number }): void;
  AllocID(): number;
  CreateWindow(window: number, parent: number, ...bounds: Rectangle): void;
  ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 32, data: Buffer): void;
  ReparentWindow(window: number, parent: number, x: number, y: number): void;
  MoveResizeWindow(window: number, ...bounds: Rectangle): void;
  QueryPointer(window: number, callback: Callback<{ rootX: number; rootY: number }>): void;
  require(extension: 'shape', callback: Callback<ShapeExtension>): void;
  terminate(): void;
}
interface CreationEvent {
  name: string;
  wid: number;
  width: number;
  overrideRedirect: boolean;
}
interface ShapeExtension {
  Rectangles(operation: number, kind: number, window: number, x: 0, y: 0, rectangles: Rectangle[]): void;
}
interface Connection {
  client: Client;
  screen: [{ root: number; pixel_width: number }];
}
interface Library {
  createClient(callback: Callback<Connection>): NodeJS.EventEmitter;
}
export type Display = Awaited<ReturnType<typeof openDisplay>>;

const x11: Library = createRequire(import.meta.url)('x11');

const UNMAP_NOTIFY = 18;
const SUBSTRUCTURE_NOTIFY = 0x80000;
/** Smaller ones are the browser's invisible helpers. */
const SMALLEST_WINDOW_PX = 50;
const SUBSTRUCTURE_NOTIFY_AND_REDIRECT = 0x180000;
/**
 * Counted in units of four bytes, so a read returns at most 16,384 bytes: 4096 window ids, or a
 * title of that length.
 */
const MAX_PROPERTY_WORDS = 4096;
const MANAGER_TIMEOUT_MS = 1_500;
const OWNER_TIMEOUT_MS = 200;

export const hideOnX11: HideNatively = async (processId, title) => {
  // This connection closes on return. Only the window's id is kept, and `reveal` opens a
  // connection of its own, so none stays open while the window is hidden.
  using display = await openDisplay();
  const window = await withdrawWindow(display, processId, title);
  return window === undefined ? undefined : () => reveal(window);
};

/** Takes a window from the window manager, and answers its id. */
export async function withdrawWindow(display: Display, processId: number, title: string): Promise<number | undefined> {
  // 0 stands for "not found", as no window has that id.
  let window = 0;
  // A window that was opened a moment ago may not be listed yet.
  const isFound = await pollUntil(async () => {
    window = (await findWindow(display, processId, title)) ?? 0;
    return window !== 0;
  }, MANAGER_TIMEOUT_MS);
  if (!isFound) return undefined;

  display.client.UnmapWindow(window);
  // A minimised window is unmapped already; only this event tells the window manager to forget it.
  const event = Buffer.alloc(32);
  // The fields are the event's type at byte 0, the window it is reported to at 4 and the unmapped
  // window at 8. The remaining bytes stay zero.
  event.writeUInt8(UNMAP_NOTIFY, 0);
  event.writeUInt32LE(display.root, 4);
  event.writeUInt32LE(window, 8);
  display.client.SendEvent(display.root, 0, SUBSTRUCTURE_NOTIFY_AND_REDIRECT, event);
  // The result is not checked: if the window is still listed when the time is up, its id is
  // answered all the same, so that the caller can map it again.
  await pollUntil(async () => !(await display.listWindows()).includes(window), MANAGER_TIMEOUT_MS);
  return window;
}

/**
 * Calls back with the next window of that process as soon as it exists, some 0.1 s before it is shown. `stop` answers
 * it, if there was one.
 */
export function catchNextWindow(display: Display, processId: number, take: (window: number) => void) {
  const { client, root } = display;
  let caught: number | undefined;
  let isStopped = false;

  async function examine(window: number): Promise<void> {
    let owner: number | undefined;
    // Whose window it is gets written down a moment later.
    await pollUntil(async () => {
      // A property that isn't written yet reads as empty, which leaves `owner` undefined and keeps
      // the polling going.
      [owner] = toNumbers(await display.read(window, '_NET_WM_PID'));
      return isStopped || owner !== undefined;
    }, OWNER_TIMEOUT_MS);
    // Checked again after the wait, because several windows may be examined at the same time; the
    // first to pass is taken and the others are dropped.
    if (isStopped || caught || owner !== processId) return;
    caught = window;
    take(window);
  }

  client.on('event', ({ name, wid, width, overrideRedirect }) => {
    // Windows with `overrideRedirect`, such as menus and tooltips, bypass the window manager and
    // are no candidates.
    const isCandidate = name === 'CreateNotify' && !overrideRedirect && width >= SMALLEST_WINDOW_PX;
    if (isCandidate && !caught && !isStopped) void examine(wid);
  });
  // Asked for after the listener is attached, so that no event arrives unheard.
  client.ChangeWindowAttributes(root, { eventMask: SUBSTRUCTURE_NOTIFY });

  return {
    stop(): number | undefined {
      // The flag also ends examinations under way and ignores events already sent, which the
      // cleared mask alone would not.
      isStopped = true;
      client.ChangeWindowAttributes(root, { eventMask: 0 });
      return caught;
    },
  };
}

async function reveal(window: number): Promise<void> {
  using display = await openDisplay();
  display.client.MapWindow(window);
  // Waits until the window manager has the window again, so that a caller can then set its state
  // and bounds.
  await pollUntil(async () => (await display.listWindows()).includes(window), MANAGER_TIMEOUT_MS);
}

async function findWindow(display: Display, processId: number, title: string): Promise<number | undefined> {
  // The list runs from the oldest window to the newest, so reversing it prefers the newest where
  // two have the same title.
  for (const window of (await display.listWindows()).reverse()) {
    const [owner] = toNumbers(await display.read(window, '_NET_WM_PID'));
    if (owner === processId && String(await display.read(window, '_NET_WM_NAME')) === title) return window;
  }
  return undefined;
}

export async function openDisplay() {
  const { client, screen } = await new Promise<Connection>((resolve, reject) => {
    // A failure may come through the callback or as an event. Once the promise is settled, a later
    // `reject` has no effect, but the listener keeps an "error" event from being thrown.
    x11.createClient((error, display) => (error ? reject(error) : resolve(display))).on('error', reject);
  });
  const [{ root, pixel_width }] = screen;
  // With `false` the server creates a name it doesn't know yet, so there is an id even for a
  // property that no window has.
  const atom = (name: string) => promisify(client.InternAtom.bind(client))(false, name);

  async function read(window: number, name: string): Promise<Buffer> {
    const property = await atom(name);
    return new Promise((resolve) => {
      // Any window may close while we look at it; it then has no properties.
      client.GetProperty(0, window, property, 0, 0, MAX_PROPERTY_WORDS, (error, value) =>
        resolve(error ? Buffer.alloc(0) : value.data),
      );
    });
  }

  return {
    client,
    root,
    widthPx: pixel_width,
    atom,
    read,
    listWindows: async () => toNumbers(await read(root, '_NET_CLIENT_LIST')),
    // Lets `using` close the connection at the end of the caller's scope, also when an error is
    // thrown.
    [Symbol.dispose]: () => client.terminate(),
  };
}

function toNumbers(data: Buffer): number[] {
  // Each id takes four bytes, lowest first: 01 00 00 00 02 00 00 00 becomes [1, 2]. Empty data
  // gives an empty array, so a first element taken from it is undefined.
  return Array.from({ length: data.length / 4 }, (_, index) => data.readUInt32LE(index * 4));
}
