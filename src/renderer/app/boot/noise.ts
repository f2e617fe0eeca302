import { isRecord } from '../../../common/values.ts';

const KNOWN_NOISE = [
  'resizeobserver loop limit exceeded',
  'resizeobserver loop completed with undelivered notifications',
  'each child in a list should have a unique "key" prop',
  'check the render method of `layout`',
  'check the render method of `message`',
  'accessing element.ref was removed in react 19',
  'ref is now a regular prop',
];

export function isKnownNoiseMessage(message: string | undefined): boolean {
  const lower = message?.toLowerCase() ?? '';
  return KNOWN_NOISE.some((fragment) => lower.includes(fragment));
}

/** Silences warnings that are known to be harmless. Call it once, before anything else listens for errors. */
export function installNoiseGuards(): void {
  installConsoleNoiseFilter();
  installGlobalNoiseHandlers();
  installSafeResizeObserver();
}

function messageOf(value: unknown): string | undefined {
  const message = isRecord(value) ? value.message : value;
  return typeof message === 'string' ? message : undefined;
}

function installConsoleNoiseFilter(): void {
  const logError = console.error.bind(console);
  console.error = (...values: unknown[]) => {
    if (!values.some((value) => isKnownNoiseMessage(messageOf(value)))) logError(...values);
  };
}

/** The window's first capturing listeners run before all others, so no later listener sees what they stop. */
function installGlobalNoiseHandlers(): void {
  function stopIfNoise(event: Event, message: string | undefined): void {
    if (!isKnownNoiseMessage(message)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  addEventListener('error', (event) => stopIfNoise(event, messageOf(event.error) || event.message), true);
  addEventListener('unhandledrejection', (event) => stopIfNoise(event, messageOf(event.reason)), true);
}

/**
 * Callbacks run in the next frame, where a change of size that they cause can no longer start a loop. Not so inside
 * an element marked `data-measure-before-paint`: a virtual list that learns its sizes a frame late jitters.
 */
function installSafeResizeObserver(): void {
  if (!globalThis.ResizeObserver) return;
  globalThis.ResizeObserver = class SafeResizeObserver extends ResizeObserver {
    // One observer may watch many elements, and the latest size of each must arrive.
    readonly #pending = new Map<Element, ResizeObserverEntry>();
    #frame = 0;

    constructor(callback: ResizeObserverCallback) {
      super((entries) => {
        if (entries.every(({ target }) => target.closest('[data-measure-before-paint]')))
          return callback(entries, this);
        for (const entry of entries) this.#pending.set(entry.target, entry);
        cancelAnimationFrame(this.#frame);
        this.#frame = requestAnimationFrame(() => {
          const latest = [...this.#pending.values()];
          this.#pending.clear();
          if (latest.length > 0) callback(latest, this);
        });
      });
    }

    override unobserve(target: Element): void {
      this.#pending.delete(target);
      super.unobserve(target);
    }

    override disconnect(): void {
      this.#pending.clear();
      super.disconnect();
    }
  };
}
