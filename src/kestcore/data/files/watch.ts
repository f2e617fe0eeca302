import { type FSWatcher, statSync, watch } from 'node:fs';
import { basename, dirname } from 'node:path';
import { hasErrorCode } from '../../../common/values.ts';

/** Long enough to see a save through a temporary file as one change. */
const GATHER_MS = 25;
/** The system drops events without a word when its queue is full; so many at once mean that it may have. */
const MAX_NAMES = 2_000;
const RETRY_MS = 5_000;

/** The names that something happened to; `undefined` when anything may have, or the folder itself came or went. */
export type FolderListener = (names: ReadonlySet<string> | undefined) => void;

/**
 * The backend's one way to watch a folder, without what lies in its subfolders. It follows the path, not the folder
 * that happens to be there: one that is missing, replaced or moved away is waited for. Answers the function that stops.
 */
export function watchFolder(folder: string, listener: FolderListener): () => void {
  let watcher: FSWatcher | undefined;
  /** The identity of the folder that is being watched; absent while an ancestor is watched in its place. */
  let identity: string | undefined;
  let names: Set<string> | undefined = new Set();
  let timer: NodeJS.Timeout | undefined;
  let hasWarned = false;

  function arm(): void {
    const previous = watcher;
    watcher = undefined;
    identity = undefined;
    try {
      watchNearest(folder, undefined);
    } catch (error) {
      if (!hasWarned) console.warn(`[watch] ${folder} cannot be watched for now:`, error);
      hasWarned = true;
      timer ??= setTimeout(flush, RETRY_MS).unref();
    }
    // Closed last, so that no event falls between the two.
    previous?.close();
  }

  function watchNearest(place: string, awaited: string | undefined): void {
    const found = identify(place);
    if (found === undefined && dirname(place) !== place) {
      watchNearest(dirname(place), basename(place));
      // The folder may have come just before its parent was watched.
      if (identify(place) !== undefined) note(place);
      return;
    }
    watcher = watch(place, { persistent: false }, (_, name) => {
      if (awaited === undefined || name === null || name === awaited || name === basename(place)) note(name);
    }).on('error', () => note(null));
    if (awaited === undefined) identity = found;
  }

  function note(name: string | null): void {
    if (name === null || (names?.size ?? 0) >= MAX_NAMES) names = undefined;
    else names?.add(name);
    timer ??= setTimeout(flush, GATHER_MS).unref();
  }

  function flush(): void {
    const [gathered, before] = [names, identity];
    names = new Set();
    timer = undefined;
    // The folder's own end is reported under its own name, and a new folder may get the number of the old one.
    if (!gathered || !before || gathered.has(basename(folder)) || identify(folder) !== before) arm();
    if (identity !== before) listener(undefined);
    else if (identity !== undefined) listener(gathered);
  }

  arm();
  return () => {
    clearTimeout(timer);
    watcher?.close();
  };
}

function identify(folder: string): string | undefined {
  try {
    const status = statSync(folder, { bigint: true });
    return status.isDirectory() ? `${status.ino}:${status.birthtimeNs}` : undefined;
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR')) console.debug(`[watch] ${folder} cannot be read:`, error);
    return undefined;
  }
}
