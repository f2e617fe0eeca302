import { isDeepStrictEqual } from 'node:util';
import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { Emitter } from '../emitter.ts';
import type { Bounds, Size, WindowEvents, WindowState } from '../types.ts';
import { createSerialQueue, pollUntil } from '../waiting.ts';
import { findPlaceAgain } from './displays.ts';

/** The page reports most of what may have moved the window. No event tells of the rest. */
const WATCH_INTERVAL_MS = 5_000;
/** A window manager changes the state and the bounds in two steps; between them the bounds mean nothing. */
const SETTLE_MS = 120;
const STATE_TIMEOUT_MS = 1_500;

/** Where a window is and in which state, whoever changes it: the application or the person. */
export class Placement {
  state: WindowState = 'normal';
  normalBounds: Bounds;
  /** While the window is hidden, what the system says about it is not to be kept. */
  isPaused = false;
  readonly #browser: Session;
  readonly #windowId: number;
  readonly #events: Emitter<WindowEvents>;
  readonly #minimumSize: Size;
  readonly #enqueue = createSerialQueue();
  readonly #settleTimer = setTimeout(() => this.#lookInTurn(), SETTLE_MS).unref();
  #stateBeforeMinimized: WindowState = 'normal';
  /** The size that the window was last found too small with. */
  #tooSmall: Size | undefined;

  constructor(
    browser: Session,
    windowId: number,
    events: Emitter<WindowEvents>,
    { bounds, minimumSize = { width: 0, height: 0 } }: { bounds: Bounds; minimumSize?: Size },
  ) {
    this.#browser = browser;
    this.#windowId = windowId;
    this.#events = events;
    this.#minimumSize = minimumSize;
    this.normalBounds = bounds;
    const timer = setInterval(() => this.lookSoon(), WATCH_INTERVAL_MS).unref();
    events.on('closed', () => clearInterval(timer));
  }

  lookSoon(): void {
    if (!this.isPaused) this.#settleTimer.refresh();
  }

  setBounds(bounds: Bounds): Promise<void> {
    return this.#enqueue(async () => {
      await this.#enter('normal');
      await this.#resize(bounds);
    });
  }

  /** After a time out of sight. */
  async putBack(): Promise<void> {
    await this.setBounds(await findPlaceAgain(this.#browser, this.normalBounds));
  }

  setState(state: WindowState): Promise<void> {
    return this.#enqueue(() => this.#enter(state));
  }

  restore(): Promise<void> {
    return this.#enqueue(() => this.#enter(this.state === 'minimized' ? this.#stateBeforeMinimized : 'normal'));
  }

  unminimize(): Promise<void> {
    return this.#enqueue(async () => {
      this.#noteState((await this.#read()).state);
      if (this.state === 'minimized') await this.#enter(this.#stateBeforeMinimized);
    });
  }

  #lookInTurn(): void {
    void this.#enqueue(() => this.#look()).catch(ignoreIfGone);
  }

  async #look(): Promise<void> {
    const { state, bounds } = await this.#read();
    if (this.isPaused) return;
    this.#noteState(state);
    if (state !== 'normal') return;
    const enlarged = this.#enlarge(bounds);
    if (isDeepStrictEqual(bounds, enlarged)) return this.#noteBounds(bounds);
    // The browser knows no minimum size, so a window made too small is set back. Some desktops insist, as on half a
    // screen: that size is theirs, and the window keeps its own for later.
    const { width, height } = bounds;
    if (isDeepStrictEqual({ width, height }, this.#tooSmall)) return;
    this.#tooSmall = { width, height };
    await this.#ask(enlarged);
  }

  async #read(): Promise<{ state: WindowState; bounds: Bounds }> {
    const answer = await this.#browser.send('Browser.getWindowBounds', { windowId: this.#windowId });
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState: state = 'normal' } = answer.bounds;
    return { state, bounds: { x, y, width, height } };
  }

  async #enter(wanted: WindowState): Promise<void> {
    let { state } = await this.#read();
    // The browser goes from one special state to another only by way of "normal". A window that was maximised before it
    // was minimised comes back maximised, and needs one more step.
    for (let step = 0; step < 3 && state !== wanted; step++) {
      const from = state;
      const isDirect = from === 'normal' || (from === 'maximized' && wanted === 'minimized');
      const windowState = isDirect ? wanted : 'normal';
      await this.#browser.send('Browser.setWindowBounds', { windowId: this.#windowId, bounds: { windowState } });
      const hasChanged = await pollUntil(async () => {
        ({ state } = await this.#read());
        return state !== from;
      }, STATE_TIMEOUT_MS);
      if (!hasChanged) break;
    }
    this.#noteState(state);
    this.lookSoon();
  }

  async #resize(wanted: Bounds): Promise<void> {
    const bounds = this.#enlarge(wanted);
    await this.#ask(bounds);
    this.#noteBounds(bounds);
  }

  async #ask(bounds: Bounds): Promise<void> {
    const [left, top, width, height] = [bounds.x, bounds.y, bounds.width, bounds.height].map(Math.round);
    await this.#browser.send('Browser.setWindowBounds', {
      windowId: this.#windowId,
      bounds: { left, top, width, height },
    });
    this.lookSoon();
  }

  #enlarge(bounds: Bounds): Bounds {
    const { width, height } = this.#minimumSize;
    return { ...bounds, width: Math.max(bounds.width, width), height: Math.max(bounds.height, height) };
  }

  #noteBounds(bounds: Bounds): void {
    if (isDeepStrictEqual(bounds, this.normalBounds)) return;
    this.normalBounds = bounds;
    this.#events.emit('bounds-changed');
  }

  #noteState(state: WindowState): void {
    const previous = this.state;
    if (state === previous) return;
    if (state === 'minimized') this.#stateBeforeMinimized = previous;
    this.state = state;
    this.#events.emit('state-changed', state, previous);
  }
}
