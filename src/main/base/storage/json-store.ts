import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { copyFile, mkdir, open, rename, rm, unlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { hasErrorCode, isRecord } from '../../../common/values.ts';
import { logFailure } from '../log/failures.ts';

type StoreContent = Record<string, unknown>;
export type JsonStore = ReturnType<typeof JsonFileBuilder>;

/** The last write or backup asked for on each file. Kept by path, so that two stores over one file take turns. */
const writeChains = new Map<string, Promise<void>>();
/** Files that exist but could not be read. They are set aside before the first write would replace them. */
const damagedFiles = new Set<string>();

/** A key/value store in one file. It is read once, on first use; every change rewrites the file. */
export function JsonFileBuilder(path: string) {
  let content: StoreContent | undefined;
  let wasUnreadable = false;

  function toJsonSync(): StoreContent {
    if (!content) {
      content = loadObject(path);
      wasUnreadable = damagedFiles.has(path);
    }
    return content;
  }

  async function setJson(next: StoreContent): Promise<StoreContent> {
    content = next;
    await writeStoreFile(path, next);
    return next;
  }

  async function set<Value>(key: string, value: Value): Promise<Value> {
    await setJson(Object.assign(toJsonSync(), { [key]: value }));
    return value;
  }

  return {
    toJsonSync,
    setJson,
    set,
    toJson: async () => toJsonSync(),
    getSync: (key: string) => toJsonSync()[key],
    /** For a caller that must not take a damaged file for an empty one. */
    readOrFail(key: string): unknown {
      const value = toJsonSync()[key];
      if (wasUnreadable) throw new Error(`${path} could not be read`);
      return value;
    },
    get: async (key: string) => toJsonSync()[key],
    clear: () => setJson({}),
    backup: (target: string) => moveStoreFile(path, target),
    remove(key: string): Promise<StoreContent> {
      delete toJsonSync()[key];
      return setJson(toJsonSync());
    },
    async update(key: string, change: (value: unknown, whole: StoreContent) => Promise<unknown>) {
      await set(key, await change(toJsonSync()[key], toJsonSync()));
      return toJsonSync();
    },
  };
}

/** The JSON value in a store file, or `undefined` when it is missing, blank or damaged. */
export function readStoreFile(path: string): unknown {
  try {
    const json = decodeURIComponent(atob(readFileSync(path, 'utf8').trim()));
    return json.trim() ? JSON.parse(json) : undefined;
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'EISDIR')) damagedFiles.add(path);
    return undefined;
  }
}

export function writeStoreFile(path: string, value: unknown): Promise<void> {
  const text = btoa(encodeURIComponent(JSON.stringify(value)));
  return takeTurn(path, `[Storage] Failed to persist ${path}:`, async () => {
    if (damagedFiles.has(path)) await setAside(path);
    await WriteFile(path, text);
  });
}

export function moveStoreFile(path: string, target: string): Promise<void> {
  return takeTurn(path, '[Storage] Backup failed:', async () => {
    await mkdir(dirname(target), { recursive: true });
    await copyFile(path, target);
    await unlink(path);
  });
}

/** Completes when the writes asked for so far, on one file or on all, have ended in either way. */
export async function whenStoresWritten(path?: string): Promise<void> {
  await Promise.all(path === undefined ? writeChains.values() : [writeChains.get(path)]);
}

/** Replaces the file in one step, so that a crash leaves the old content or the new, never a part. */
export async function WriteFile(path: string, data: string | Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const draft = `${path}.${randomUUID()}.tmp`;
  try {
    {
      await using file = await open(draft, 'wx', 0o600);
      await file.writeFile(data);
      await file.sync();
    }
    await moveOver(draft, path);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
}

/** Windows refuses while another program has the target open, as virus scanners have each new file for a moment. */
async function moveOver(draft: string, path: string): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      await rename(draft, path);
      return;
    } catch (error) {
      const isHeld = process.platform === 'win32' && hasErrorCode(error, 'EPERM', 'EACCES', 'EBUSY');
      if (!isHeld || attempt === 10) throw error;
      await delay(100);
    }
  }
}

function loadObject(path: string): StoreContent {
  const value = readStoreFile(path);
  if (!isRecord(value)) {
    if (value !== undefined) damagedFiles.add(path);
    return {};
  }
  if (path.includes('chat.txt') && Object.keys(value).length === 0) {
    console.warn(`[Storage] Chat history file appears to be empty: ${path}`);
  }
  return value;
}

/** Keeps what nobody can read out of the way of what takes its place. */
export async function setAside(path: string): Promise<void> {
  const target = `${path}.damaged-${Date.now()}`;
  try {
    await rename(path, target);
    console.warn(`[Storage] Kept an unreadable store file as ${target}`);
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error;
  }
  damagedFiles.delete(path);
}

function takeTurn(path: string, failureText: string, work: () => Promise<void>): Promise<void> {
  const result = (writeChains.get(path) ?? Promise.resolve()).then(work);
  const chain = result.catch(logFailure(failureText)).finally(() => {
    if (writeChains.get(path) === chain) writeChains.delete(path);
  });
  writeChains.set(path, chain);
  return result;
}
