import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { joinRelativePath } from '../../../common/records/explorer.ts';
import { type Exclusions, enterFolder, isExcluded, readExclusionsAround } from './exclusions.ts';
import { unlessUnreadable } from './failures.ts';

/** Enough to keep the threads that read busy, and few enough to let the backend's other reads in between. */
const READS_AHEAD = 16;

export interface WalkedFolder {
  path: string;
  /** From the root, with slashes. */
  relativePath: string;
  entries: Dirent[];
  /** For its entries. */
  exclusions: Exclusions;
}

export interface WalkOptions {
  maxDepth?: number;
  entersIgnored?: boolean;
  /** The exclusions of the folder above the root, where they are not those of the repository around it. */
  inherited?: Exclusions;
}

interface Place extends Pick<WalkedFolder, 'path' | 'relativePath'> {
  depth: number;
  inherited: Exclusions;
}

/** The readable folders below `root`, nearest first. Links and internal folders are never entered. */
export async function* walkFolders(
  root: string,
  { maxDepth = Number.POSITIVE_INFINITY, entersIgnored = false, inherited: given }: WalkOptions = {},
): AsyncGenerator<WalkedFolder> {
  const above = given ?? (entersIgnored ? [] : await readExclusionsAround(root));
  const places: Place[] = [{ path: root, relativePath: '', depth: 0, inherited: above }];
  const reads: Promise<Dirent[] | undefined>[] = [];
  for (const [index, { path, relativePath, depth, inherited }] of places.entries()) {
    reads.push(...places.slice(index + reads.length, index + READS_AHEAD).map(startReading));
    const entries = await reads.shift();
    if (!entries) continue;
    const exclusions = entersIgnored ? inherited : await enterFolder(path, entries, inherited);
    yield { path, relativePath, entries, exclusions };
    if (depth >= maxDepth) continue;

    for (const entry of entries) {
      const { name } = entry;
      if (!entry.isDirectory() || isExcluded(path, name, true, exclusions)) continue;
      const below = { path: join(path, name), relativePath: joinRelativePath(relativePath, name) };
      places.push({ ...below, depth: depth + 1, inherited: exclusions });
    }
  }
}

function startReading({ path }: Place): Promise<Dirent[] | undefined> {
  const reading = unlessUnreadable(readdir(path, { withFileTypes: true }));
  // The walk may end before this read's turn; if it does not, the failure is thrown there.
  reading.catch(() => {});
  return reading;
}
