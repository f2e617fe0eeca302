/*
 * Turns the image jobs of agents into cards for the message list. Each job is tied to the last row
 * of its turn, found by run id or else by creation time, and its results are then checked against
 * published artifact versions and against images embedded in the replies of that turn. Both checks
 * compare normalized paths, so every path has to pass through the same normalization first.
 */
import type { Artifact, ArtifactVersion } from '../../../../common/records/artifact.ts';
import type { MediaJob } from '../../../../common/records/media.ts';
import type { ChatMessage } from '../../../../common/records/message.ts';
import { getLastSegment } from '../../../state/files/file-names.ts';
import { isAgentImageJob } from '../../../state/media/jobs.ts';
import type { MediaItem } from '../../../state/messages/display-item.ts';
import { isListed, type Rows } from '../../../state/messages/rows.ts';
import { rowsOfRun, turnAt } from '../artifacts/items.ts';

/**
 * Group 1 is a path in angle brackets, group 2 a bare one; a quoted title after either is left
 * out.
 */
const MARKDOWN_IMAGE = /!\[[^\]]*\]\(\s*(?:<([^>]+)>|([^)]+?))(?:\s+"[^"]*")?\s*\)/g;

/** One item for each job of an agent, after its turn, with the pictures that are not shown elsewhere. */
export function buildMediaGenerationItems(
  jobs: readonly MediaJob[],
  artifacts: readonly Artifact[],
  rows: Rows,
  hasMoreBefore: boolean,
): MediaItem[] {
  // With no listed row, every job counts as older than what is loaded.
  const firstLoadedAt = rows.find(isListed)?.created_at ?? Number.POSITIVE_INFINITY;

  return jobs.filter(isAgentImageJob).flatMap((job): MediaItem[] => {
    const isOwn = ({ conversation_id }: ChatMessage | Artifact) => conversation_id === job.conversationId;
    const runId = job.managedBinding?.runId;
    const ofRun = runId ? rowsOfRun(rows, runId).filter(isOwn) : [];
    // The job's turn may lie in history still to be loaded, and guessing by time would hang the
    // card on the wrong turn.
    if (ofRun.length === 0 && hasMoreBefore && job.createdAt < firstLoadedAt) return [];
    const turnRows = ofRun.length > 0 ? ofRun : turnAt(rows, job.createdAt).filter(isOwn);
    const anchor = turnRows.at(-1);
    if (!anchor) return [];

    const versions = artifacts
      .filter(isOwn)
      .flatMap(({ kind, payload }) => (kind === 'deliverable' ? payload.versions : []));
    const embedded = turnRows.flatMap(listEmbeddedPaths);
    const results = job.results.filter(
      (_, index) =>
        !versions.some((version) => isJobResultPublished(job, index, version)) &&
        !listPaths(job, index).some((path) => embedded.includes(path)),
    );
    // A job that is unfinished, or completed without any result, keeps its card even though
    // `results` is empty.
    if (job.status === 'completed' && job.results.length > 0 && results.length === 0) return [];
    const id = `media-job-${job.id}`;
    return [{ type: 'media_generation', id, created_at: job.createdAt, anchorMessageId: anchor.id, job, results }];
  });
}

export function isJobResultPublished(job: MediaJob, index: number, version: ArtifactVersion): boolean {
  const { state, mime_type, source_run_id, checksum } = version;
  if (state !== 'ready' || !mime_type.startsWith('image/')) return false;
  // A version that names another run is refused before its checksum is compared, since two runs
  // can yield the same picture.
  if (source_run_id && source_run_id !== job.managedBinding?.runId) return false;
  if (checksum && checksum === job.managedBinding?.exports?.[index]?.checksum) return true;
  return listPaths(job, index).some((path) => {
    const name = getLastSegment(path);
    // A bare file name counts only if it contains the job's id, as equal names can occur in
    // different folders.
    return (
      path === normalizeMediaPath(version.file_path) ||
      (name.includes(job.id) && name === normalizeMediaPath(version.file_name))
    );
  });
}

export function normalizeMediaPath(path: string): string {
  const decoded = decodeIfPossible(path.replaceAll('\\', '/'));
  // Only paths with a drive letter lose their case: `C:\Studio\a b.png` and `c:/studio/A%20B.png`
  // both become `c:/studio/a b.png`.
  return /^[a-z]:\//i.test(decoded) ? decoded.toLowerCase() : decoded;
}

function decodeIfPossible(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    // A path may hold a plain "%".
    return path;
  }
}

/** The paths of a result, and of its copy in the workspace. */
function listPaths({ results, managedBinding }: MediaJob, index: number): string[] {
  // `exports` is read at the same index as `results`, so the two lists must keep the same order.
  return [results[index], managedBinding?.exports?.[index]].flatMap((file) =>
    file ? normalizeMediaPath(file.path) : [],
  );
}

function listEmbeddedPaths(row: ChatMessage): string[] {
  if (row.type !== 'text' || row.position !== 'left') return [];
  return [...row.content.content.matchAll(MARKDOWN_IMAGE)].map(([, enclosed, bare]) =>
    normalizeMediaPath(enclosed ?? bare ?? ''),
  );
}
