import type { Artifact, ArtifactVersion } from '../../../../common/records/artifact.ts';
import type { ChatMessage } from '../../../../common/records/message.ts';
import type { ArtifactItem } from '../../../state/messages/display-item.ts';
import { byCreation, isListed, type Rows, turnIdOf } from '../../../state/messages/rows.ts';

const FIRST_RUN = 'initial';

/** One item for each turn that made versions of a deliverable, anchored to that turn's last row. */
export function buildArtifactItems(artifacts: readonly Artifact[], rows: Rows, hasMoreBefore: boolean): ArtifactItem[] {
  const firstLoadedAt = rows.find(isListed)?.created_at ?? Number.POSITIVE_INFINITY;

  return artifacts.flatMap((artifact) => {
    if (artifact.kind !== 'deliverable' || artifact.status === 'dismissed') return [];
    return groupByRun(artifact.payload.versions, rows).flatMap(([key, versions], index): ArtifactItem[] => {
      const [first] = versions;
      const created_at = index > 0 && first ? first.created_at : artifact.created_at;
      const runId = first?.source_run_id;
      const ofRun = runId ? rowsOfRun(rows, runId) : [];
      if (ofRun.length === 0 && hasMoreBefore && created_at < firstLoadedAt) return [];

      const turnRows = ofRun.length > 0 ? ofRun : turnAt(rows, created_at);
      const adopted = versions.find(({ version_id }) => version_id === artifact.payload.adopted_version_id);
      return [
        {
          type: 'artifact',
          id: `${artifact.id}:${key}`,
          artifact,
          created_at,
          anchorMessageId: turnRows.at(-1)?.id,
          versionId: (adopted ?? versions.at(-1))?.version_id,
          interrupted: turnRows.some((row) => row.type === 'tips' && row.content.type === 'error'),
        },
      ];
    });
  });
}

function groupByRun(versions: ArtifactVersion[], rows: Rows): [string, ArtifactVersion[]][] {
  if (versions.length === 0) return [[FIRST_RUN, []]];
  const runOf = ({ source_run_id, created_at }: ArtifactVersion) =>
    source_run_id ?? rows[questionIndexAt(rows, created_at)]?.id ?? FIRST_RUN;
  return [...Map.groupBy(versions.toSorted(byCreation), runOf)];
}

function questionIndexAt(rows: Rows, time: number): number {
  return rows.findLastIndex((row) => row.position === 'right' && row.created_at <= time);
}

export function rowsOfRun(rows: Rows, runId: string): ChatMessage[] {
  return rows.filter((row) => isListed(row) && turnIdOf(row) === runId);
}

/** The rows from the question that was open at that time up to the next one. */
export function turnAt(rows: Rows, time: number): ChatMessage[] {
  const question = questionIndexAt(rows, time);
  const next = rows.findIndex((row, index) => index > question && row.position === 'right');
  return rows.slice(Math.max(question, 0), next < 0 ? undefined : next).filter(isListed);
}
