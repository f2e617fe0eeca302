import { missingResultCount } from '../../../state/media/jobs.ts';
import type { ArtifactItem, MediaItem, OutputEntry } from '../../../state/messages/display-item.ts';
import { byCreation } from '../../../state/messages/rows.ts';

type Output = ArtifactItem | MediaItem;

/** A job's card takes the place of the empty slots that the agent had announced for its pictures. */
export function dropCoveredImageSlots(artifactItems: ArtifactItem[], mediaItems: MediaItem[]): Output[] {
  const waiting = artifactItems.filter(isWaitingSlot).sort((a, b) => byCreation(a, b) || positionOf(a) - positionOf(b));
  const covered = new Set<ArtifactItem>();
  for (const item of mediaItems.toSorted(byCreation)) {
    const key = imageGroupKey(item);
    const open = waiting.filter(
      (slot) => key && !covered.has(slot) && imageGroupKey(slot) === key && slot.created_at <= item.created_at,
    );
    for (const slot of open.slice(0, item.results.length + missingResultCount(item.job))) covered.add(slot);
  }
  return [...artifactItems.filter((item) => !covered.has(item)), ...mediaItems];
}

/** The pictures of one turn become one grid, where the first of them stood. */
export function groupImageOutputs(outputs: Output[]): OutputEntry[] {
  const groups = Map.groupBy(outputs, imageGroupKey);
  return outputs.flatMap((output): OutputEntry[] => {
    const key = imageGroupKey(output);
    const members = groups.get(key) ?? [];
    if (!key || members.length < 2) return [output];
    if (members[0] !== output) return [];
    const entries = members.toSorted(byCreation);
    const { created_at, anchorMessageId } = entries[0] ?? output;
    return [{ type: 'image_output_group', id: `image-group-${key}`, created_at, anchorMessageId, entries }];
  });
}

function imageGroupKey(output: Output): string | undefined {
  if (!output.anchorMessageId) return undefined;
  if (output.type === 'media_generation') return JSON.stringify([output.job.conversationId, output.anchorMessageId]);
  const { kind, payload, conversation_id } = output.artifact;
  return kind === 'deliverable' && payload.kind === 'image'
    ? JSON.stringify([conversation_id, output.anchorMessageId])
    : undefined;
}

/** The end of its turn marks an empty slot as failed, while the job may still be at work. */
function isWaitingSlot({ artifact: { kind, payload } }: ArtifactItem): boolean {
  return (
    kind === 'deliverable' && payload.versions.length === 0 && ['waiting', 'running', 'failed'].includes(payload.state)
  );
}

function positionOf({ artifact: { kind, payload } }: ArtifactItem): number {
  return kind === 'deliverable' ? payload.position : 0;
}
