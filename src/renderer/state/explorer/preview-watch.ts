/*
 * Follows the directories of previewed project files through the shared directory subscriptions
 * and passes changes on to listeners. watchPreviewDirectories replaces `watched`, which the
 * scheduled reconcile reads through getWanted. Notices of other holders' directories arrive too,
 * so notifyPreviewDirectoryChange drops every key outside `watched`. A snapshot or a lost
 * connection counts as a change of the whole directory, whereas a delta is narrowed to file names
 * where possible.
 */
import { type ExplorerKey, toExplorerKey } from '../../../common/explorer-keys.ts';
import { type FsDeltaChange, parentRef } from '../../../common/records/explorer.ts';
import type { FileRef } from '../../../common/records/file.ts';
import { directorySubscriptions } from './directories.ts';

const KNOWN_OPS = ['added', 'removed', 'renamed', 'modified'];

/** Which files of a directory have new content, or that any of them may have. */
export type PreviewWatchChange =
  { kind: 'files'; names: string[] } | { kind: 'directory'; reason: 'overflow' | 'unknown-op' };

type Listener = (directoryKey: ExplorerKey, change: PreviewWatchChange) => void;

const OVERFLOW: PreviewWatchChange = { kind: 'directory', reason: 'overflow' };
const listeners = new Set<Listener>();
let watched: ReadonlySet<ExplorerKey> = new Set();

const { scheduleReconcile } = directorySubscriptions.hold({
  getWanted: () => watched,
  onSnapshot: ({ target }) => notifyPreviewDirectoryChange(toExplorerKey(target), OVERFLOW),
  onDelta({ target, changes }) {
    const change = classifyPreviewWatchChange(changes);
    if (change) notifyPreviewDirectoryChange(toExplorerKey(target), change);
  },
  onReset() {
    for (const key of watched) notifyPreviewDirectoryChange(key, OVERFLOW);
  },
});

/** Only files of a project can be watched. */
export function previewWatchDirectoryKey(file: FileRef | undefined): ExplorerKey | null {
  return file?.kind === 'project' ? toExplorerKey(parentRef(file)) : null;
}

/** From now on exactly these directories are watched for the preview's tabs. */
export function watchPreviewDirectories(keys: Iterable<ExplorerKey>): void {
  watched = new Set(keys);
  scheduleReconcile();
}

export function onPreviewDirectoryChange(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function classifyPreviewWatchChange(changes: readonly FsDeltaChange[]): PreviewWatchChange | undefined {
  // An unknown operation could have touched any file, so it outweighs the names in the same batch.
  if (changes.some(({ op }) => !KNOWN_OPS.includes(op))) return { kind: 'directory', reason: 'unknown-op' };
  // Only modified files count: "a.txt" modified and "b.txt" added gives ["a.txt"]. A batch of
  // additions, removals and renames alone gives undefined, and no listener is called.
  const names = changes.flatMap((change) => (change.op === 'modified' ? change.name : []));
  return names.length > 0 ? { kind: 'files', names } : undefined;
}

function notifyPreviewDirectoryChange(key: ExplorerKey, change: PreviewWatchChange): void {
  if (watched.has(key)) for (const listener of [...listeners]) listener(key, change);
}
