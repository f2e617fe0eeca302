/*
 * Ranks search hits against a typed query and turns a hit into a selectable file. Query, name and
 * path all go through normalize before they are compared. rankSearchHits drops negative scores and
 * orders equal ones by path.
 */
import { foldName } from '../../../common/fold-name.ts';
import type { WorkspaceSearchHit } from '../../../common/records/explorer.ts';
import { makeProjectFileRef } from '../files/file-ref.ts';
import type { SelectedFile } from '../files/selected-file.ts';

type Named = Pick<WorkspaceSearchHit, 'name' | 'relative_path'>;

const collator = new Intl.Collator();

/** Higher is better; below zero is no match. */
export function scoreSearchHit(hit: Named, query: string): number {
  const wanted = normalize(query);
  // An empty query gives every hit 0, so ranking keeps them all, in order of path.
  if (!wanted) return 0;
  const name = normalize(hit.name || hit.relative_path);
  const path = normalize(pathOf(hit));
  if (name === wanted) return 400;
  // Only the last extension is cut off: "report.final" scores 350 for "report.final.pdf", but
  // "report" scores 300 as a prefix.
  if (name.replace(/\.[^.]+$/, '') === wanted) return 350;
  if (name.startsWith(wanted)) return 300;
  if (name.includes(wanted)) return 200;
  // Reached when the name does not match: "docs" scores 100 for "docs/readme.txt".
  if (path.startsWith(wanted)) return 100;
  return path.includes(wanted) ? 50 : -1;
}

export function rankSearchHits<Hit extends Named>(hits: readonly Hit[], query: string): Hit[] {
  return hits
    .map((hit) => ({ hit, score: scoreSearchHit(hit, query) }))
    .filter(({ score }) => score >= 0)
    .sort((a, b) => b.score - a.score || collator.compare(pathOf(a.hit), pathOf(b.hit)))
    .map(({ hit }) => hit);
}

export function searchHitToFileItem({ pe_id, relative_path: path, name }: WorkspaceSearchHit): SelectedFile {
  return { path, name, isFile: true, relativePath: path, chatRef: makeProjectFileRef(pe_id, path) };
}

function pathOf(hit: Named): string {
  return hit.relative_path || hit.name;
}

function normalize(text: string): string {
  return foldName(text.trim());
}
