/*
 * Holds the artifacts of one conversation and merges what loads and events bring, in whatever
 * order they arrive. Both take the same path through `upsertArtifact`, which drops other
 * conversations' artifacts, lets the newer state of each id win and sorts the list again.
 */
import type { Artifact, ArtifactStatus } from '../../../common/records/artifact.ts';
import { createStore } from '../../base/react/store.ts';
import { byCreation } from './rows.ts';

export interface ArtifactState {
  /** Oldest first. */
  artifacts: readonly Artifact[];
  /** The last load failed; the list is the one from before. */
  loadError: boolean;
}

export function createArtifactStore(conversationId: string, fetchArtifacts: () => Promise<Artifact[]>) {
  const state = createStore<ArtifactState>({ artifacts: [], loadError: false });

  function upsertArtifact(incoming: Artifact | Artifact[]): void {
    const own = [incoming].flat().filter(({ conversation_id }) => conversation_id === conversationId);
    if (own.length > 0) state.update((now) => ({ ...now, artifacts: upsertArtifacts(now.artifacts, own) }));
  }

  /** In this window only. */
  function updateArtifactStatus(id: string, status: ArtifactStatus): void {
    // The new `updated_at` lets this change outrank an answer with an earlier time. Deliverables
    // are compared by revision instead.
    const change = (one: Artifact) => (one.id === id ? { ...one, status, updated_at: Date.now() } : one);
    state.update((now) => ({ ...now, artifacts: now.artifacts.map(change) }));
  }

  async function refresh(): Promise<void> {
    let loadError = false;
    try {
      // Merges instead of replacing, so artifacts that streamed in meanwhile stay, as does one
      // that the answer no longer holds.
      upsertArtifact(await fetchArtifacts());
    } catch {
      loadError = true;
    }
    state.update((now) => (now.loadError === loadError ? now : { ...now, loadError }));
  }

  return { state, upsertArtifact, updateArtifactStatus, refresh };
}

/** Answers and events overtake each other, so an older state never takes a newer one's place. */
function upsertArtifacts(current: readonly Artifact[], incoming: Artifact[]): Artifact[] {
  const byId = new Map(current.map((artifact) => [artifact.id, artifact]));
  for (const artifact of incoming) {
    const held = byId.get(artifact.id);
    if (!held || !isOutdated(artifact, held)) byId.set(artifact.id, artifact);
  }
  return [...byId.values()].sort(byCreation);
}

function isOutdated(incoming: Artifact, held: Artifact): boolean {
  if (incoming.kind !== 'deliverable' || held.kind !== 'deliverable') return incoming.updated_at < held.updated_at;
  // An equal revision counts as outdated: a held 3 refuses another 3, along with any status in it,
  // and gives way to 4.
  return incoming.payload.revision <= held.payload.revision;
}
