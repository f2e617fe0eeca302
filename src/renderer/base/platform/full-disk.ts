const LOOK_AGAIN_MS = 3_000;
/** Longer than the browser takes from a page's write to its own on the disk. */
const SETTLING_MS = 10_000;

type Methods = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/**
 * Local storage has the person's drafts and queued messages. On a full disk Chromium drops each write without a word,
 * and after some in a row it deletes all that was stored before. So while the disk is full, writes are held here, and
 * those that may have been dropped are repeated once there is room.
 */
export function holdWritesOnFullDisk(storage: Methods, hasRoom: () => Promise<boolean>): void {
  const methods: Methods = Object.getPrototypeOf(storage);
  const { getItem, setItem, removeItem } = methods;
  /** When each key was written last, until it is certain that there was room for that. */
  const writtenAtMs = new Map<string, number>();
  let held: Map<string, string | null> | undefined;
  let isWatching = false;

  // The session's storage has the same methods.
  methods.getItem = function (this: Methods, key) {
    const value = this === storage ? held?.get(key) : undefined;
    return value === undefined ? getItem.call(this, key) : value;
  };
  methods.setItem = function (this: Methods, key, value) {
    if (this !== storage) setItem.call(this, key, value);
    else change(key, String(value));
  };
  methods.removeItem = function (this: Methods, key) {
    if (this !== storage) removeItem.call(this, key);
    else if (storage.getItem(key) !== null) change(key, null);
  };
  // The next page reads what the browser has in memory.
  globalThis.addEventListener?.('pagehide', release);

  function change(key: string, value: string | null): void {
    if (held) held.set(key, value);
    else write(key, value);
    writtenAtMs.set(key, performance.now());
    if (!isWatching) void watch();
  }

  function write(key: string, value: string | null): void {
    if (value === null) removeItem.call(storage, key);
    else setItem.call(storage, key, value);
  }

  async function watch(): Promise<void> {
    isWatching = true;
    while (writtenAtMs.size > 0) {
      await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
      const askedAtMs = performance.now();
      // A host that cannot say is no reason to hold anything back.
      if (!(await hasRoom().catch(() => true))) held ??= new Map();
      else if (held) release();
      else for (const [key, atMs] of writtenAtMs) if (askedAtMs - atMs > SETTLING_MS) writtenAtMs.delete(key);
    }
    isWatching = false;
  }

  function release(): void {
    if (!held) return;
    const values = [...writtenAtMs.keys()].map((key) => [key, storage.getItem(key)] as const);
    held = undefined;
    for (const [key, value] of values) {
      writtenAtMs.set(key, performance.now());
      try {
        // The browser writes nothing when a value is the one that it has in memory.
        if (getItem.call(storage, key) === value) write(key, value === null ? '' : null);
        write(key, value);
      } catch {
        // There is room on the disk, but none in the storage: the former value stays.
      }
    }
  }
}
