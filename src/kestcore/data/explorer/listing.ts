import { lstat, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { ExplorerEntry, FsDeltaChange } from '../../../common/records/explorer.ts';
import { isExcluded, readExclusions } from '../files/exclusions.ts';
import { unlessUnreadable } from '../files/failures.ts';

interface ListedItem {
  entry: ExplorerEntry;
  /** Stays with the item when it is renamed. */
  identity: string;
  /** Changes with a file's content. */
  version: string;
}

export type Listing = Map<string, ListedItem>;

/** The entries with these names, or all; nothing when the folder cannot be read. A link is what it leads to. */
export async function readListing(root: string, folder: string, only?: Iterable<string>): Promise<Listing | undefined> {
  // The folder is listed for a few names, too: where case does not count, only that tells how an entry is spelt now.
  const present = await unlessUnreadable(readdir(folder));
  if (!present) return undefined;
  const wanted = only && new Set(only);
  const exclusions = await readExclusions(root, folder);

  async function describe(name: string): Promise<[string, ListedItem][]> {
    const path = join(folder, name);
    const own = await unlessUnreadable(lstat(path, { bigint: true }));
    if (!own) return [];
    const status = (own.isSymbolicLink() && (await unlessUnreadable(stat(path, { bigint: true })))) || own;
    const entry: ExplorerEntry = { name, kind: status.isDirectory() ? 'dir' : 'file' };
    if (status.isDirectory() && isExcluded(folder, name, true, exclusions)) entry.excluded = true;
    const version = `${status.ino}:${status.size}:${status.mtimeNs}`;
    return [[name, { entry, identity: `${own.ino}:${own.birthtimeNs}`, version }]];
  }
  const described = await Promise.all(present.filter((name) => wanted?.has(name) ?? true).map(describe));
  return new Map(described.flat());
}

/** How the entries with these names changed from one listing to the other. */
export function compareListings(before: Listing, after: Listing, names: Iterable<string>): FsDeltaChange[] {
  const gone = new Map<string, ListedItem>();
  const come: ListedItem[] = [];
  const changes: FsDeltaChange[] = [];
  for (const name of names) {
    const [old, now] = [before.get(name), after.get(name)];
    if (old && old.entry.kind !== now?.entry.kind) gone.set(name, old);
    if (now && now.entry.kind !== old?.entry.kind) come.push(now);
    else if (now?.entry.kind === 'file' && now.version !== old?.version) changes.push({ op: 'modified', name });
  }

  const additions: FsDeltaChange[] = [];
  const goneByIdentity = new Map([...gone.values()].map((item) => [item.identity, item]));
  for (const { entry, identity, version } of come) {
    const source = before.has(entry.name) ? undefined : goneByIdentity.get(identity);
    if (source?.entry.kind !== entry.kind || !gone.delete(source.entry.name)) {
      additions.push({ op: 'added', ...entry });
      continue;
    }
    changes.push({ op: 'renamed', from: source.entry.name, to: entry.name });
    // "added" replaces an entry, and is the only way to tell its new flag.
    if (source.entry.excluded !== entry.excluded) changes.push({ op: 'added', ...entry });
    if (entry.kind === 'file' && source.version !== version) changes.push({ op: 'modified', name: entry.name });
  }
  return [...changes, ...[...gone.keys()].map((name) => ({ op: 'removed' as const, name })), ...additions];
}
