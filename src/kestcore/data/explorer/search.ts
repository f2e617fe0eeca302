import { stat } from 'node:fs/promises';
import { foldName } from '../../../common/fold-name.ts';
import {
  childRef,
  type ExplorerFileRef,
  joinRelativePath,
  type WorkspaceSearchHit,
} from '../../../common/records/explorer.ts';
import { walkFolders } from '../files/walk.ts';
import type { Places } from './places.ts';

const DEFAULT_LIMIT = 500;
const BATCH_MS = 30;

interface SearchRequest {
  roots: readonly ExplorerFileRef[];
  query: string;
  limit?: number;
}

/** Finds files whose path contains the query, nearest first. The first hits are sent at once, later ones in batches. */
export async function searchFileNames(
  places: Places,
  { roots, query, limit = DEFAULT_LIMIT }: SearchRequest,
  send: (matches: WorkspaceSearchHit[]) => void,
  signal: AbortSignal,
) {
  const wanted = foldName(query.trim());
  const batch: WorkspaceSearchHit[] = [];
  // A large folder whose name matches must not use up the limit before a file of that very name is reached.
  const reserve: WorkspaceSearchHit[] = [];
  let byPathCount = 0;
  let foundCount = 0;
  let total = 0;
  let sentAtMs = Number.NEGATIVE_INFINITY;

  function take(hit: WorkspaceSearchHit): void {
    if (total === limit) return;
    total++;
    batch.push(hit);
  }

  for await (const hits of findHits(places, roots, wanted)) {
    if (signal.aborted) return { limit_reached: false, total: total - batch.length };
    foundCount += hits.length;
    for (const hit of hits) {
      if (foldName(hit.name).includes(wanted) || ++byPathCount <= limit / 2) take(hit);
      else if (reserve.length < limit) reserve.push(hit);
    }
    if (total === limit && foundCount > limit) break;
    if (batch.length === 0 || performance.now() - sentAtMs < BATCH_MS) continue;
    send(batch.splice(0));
    sentAtMs = performance.now();
  }
  reserve.forEach(take);
  if (batch.length > 0) send(batch);
  return { limit_reached: foundCount > total, total };
}

/** One list for each folder, also an empty one, so that the caller can stop at any time. */
async function* findHits(places: Places, roots: readonly ExplorerFileRef[], wanted: string) {
  for (const root of roots) {
    // A folder that was detached a moment ago must not hide the hits of the others.
    const top = await places.locateFolder(root).catch(() => undefined);
    if (!top) continue;
    for await (const { relativePath, entries } of walkFolders(top)) {
      const folder = relativePath ? childRef(root, relativePath) : root;
      const prefix = foldName(joinRelativePath(folder.relative_path, ''));
      const isFolderMatch = prefix.includes(wanted);
      // Only a query with a slash can begin in the folder's path and end in the name.
      const lead = wanted.includes('/') ? prefix : '';
      const hits: WorkspaceSearchHit[] = [];
      for (const entry of entries) {
        if (!isFolderMatch && !(lead + foldName(entry.name)).includes(wanted)) continue;
        const file = childRef(folder, entry.name);
        const isFile = entry.isFile() || (entry.isSymbolicLink() && (await leadsToFile(places, file)));
        if (isFile) hits.push({ ...file, name: entry.name });
      }
      yield hits;
    }
  }
}

/** A link that is broken or leaves the project's folder could not be attached. */
function leadsToFile(places: Places, link: ExplorerFileRef): Promise<boolean> {
  return places
    .locateFolder(link)
    .then(async (path) => (await stat(path)).isFile())
    .catch(() => false);
}
