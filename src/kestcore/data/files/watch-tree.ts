import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { unlessUnreadable } from './failures.ts';
import { type WalkOptions, walkFolders } from './walk.ts';
import { watchFolder } from './watch.ts';

/** The system has only so many watches for all of the user's programs. The nearest folders get them. */
const MAX_WATCHED_FOLDERS = 5_000;

/**
 * Watches `root` and the folders that a walk finds below it, also those that come later, until `signal` is aborted.
 * The listener gets `undefined` when the set of folders has changed. Resolves when all are watched.
 */
export function watchTree(
  root: string,
  listener: (names: ReadonlySet<string> | undefined) => void,
  signal: AbortSignal,
  options?: WalkOptions,
): Promise<void> {
  const stops = new Map<string, () => void>();
  const enqueue = createSerialQueue();
  let isScanWaiting = false;
  signal.addEventListener('abort', () => keepOnly(new Set()), { once: true });

  function keepOnly(folders: ReadonlySet<string>): boolean {
    const gone = [...stops].filter(([folder]) => !folders.has(folder));
    for (const [folder, stop] of gone) {
      stop();
      stops.delete(folder);
    }
    return gone.length > 0;
  }

  function watch(folder: string): void {
    const onChange = (names: ReadonlySet<string> | undefined) => {
      listener(names);
      rescanIfReshaped(folder, names).catch((error) => console.warn(`[watch] ${root} could not be walked:`, error));
    };
    if (!stops.has(folder) && !signal.aborted) stops.set(folder, watchFolder(folder, onChange));
  }

  /** Answers whether the set of folders has changed. */
  async function scan(): Promise<boolean> {
    isScanWaiting = false;
    const before = stops.size;
    const found = new Set([root]);
    watch(root);
    for await (const { path } of walkFolders(root, options)) {
      if (signal.aborted || found.size === MAX_WATCHED_FOLDERS) break;
      found.add(path);
      watch(path);
    }
    return keepOnly(found) || stops.size !== before;
  }

  async function rescanIfReshaped(folder: string, names: ReadonlySet<string> | undefined): Promise<void> {
    const isFolderOrWas = async (path: string) =>
      stops.has(path) || (await unlessUnreadable(lstat(path)))?.isDirectory();
    const isReshaped =
      !names ||
      names.has('.gitignore') ||
      (await Promise.all([...names].map((name) => isFolderOrWas(join(folder, name))))).some(Boolean);
    if (!isReshaped || isScanWaiting) return;
    isScanWaiting = true;
    if ((await enqueue(scan)) && !signal.aborted) listener(undefined);
  }

  return enqueue(async () => void (await scan()));
}
