import { hash, randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Artifact, ArtifactStatus, ArtifactVersion } from '../../../common/records/artifact.ts';
import { hasErrorCode } from '../../../common/values.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import type { Broadcast } from '../../base/realtime/events.ts';
import type { ConversationService } from '../conversations/service.ts';
import { mediaTypeOf, resolveInside } from '../files/service.ts';
import { createArtifactStore } from './store.ts';

const MAX_VERSION_BYTES = 100 * 1024 * 1024;

export type ArtifactChange = { status: ArtifactStatus } | { adopted_version_id: string; expected_revision: number };

export interface Publication {
  /** Inside the conversation's workspace. */
  path: string;
  parent_version_id?: string;
  expected_revision: number;
}

type NewArtifact<Each = Artifact> = Each extends Artifact ? Pick<Each, 'kind' | 'status' | 'payload'> : never;

export type ArtifactService = ReturnType<typeof createArtifactService>;

export function createArtifactService(
  database: Database,
  conversations: Pick<ConversationService, 'getLaunchable'>,
  broadcast: Broadcast,
) {
  const store = createArtifactStore(database);

  function list(conversationId: string): Artifact[] {
    return store.list(conversations.getLaunchable(conversationId).conversation.id);
  }

  function requireArtifact(conversationId: string, id: string): Artifact {
    const artifact = list(conversationId).find((each) => each.id === id);
    if (!artifact) throw new ApiError('NOT_FOUND', 'There is no such artifact');
    return artifact;
  }

  function requireDeliverable(conversationId: string, id: string, revision?: number): Artifact<'deliverable'> {
    const artifact = requireArtifact(conversationId, id);
    if (artifact.kind !== 'deliverable') throw new ApiError('BAD_REQUEST', 'This artifact has no versions');
    if (revision !== undefined && revision !== artifact.payload.revision) {
      throw new ApiError('CONFLICT', 'The artifact has changed meanwhile');
    }
    return artifact;
  }

  /** Windows drop an event whose revision is not higher than the one they hold, so every change raises it. */
  function commit(changed: Artifact): Artifact {
    const artifact = structuredClone({ ...changed, updated_at: Date.now() });
    if (artifact.kind === 'deliverable') artifact.payload.revision += 1;
    store.save(artifact);
    broadcast('conversation.artifact', artifact);
    return artifact;
  }

  return {
    list,

    /** Its time decides where among the rows its card stands. */
    add(conversationId: string, fields: NewArtifact, createdAtMs = Date.now()): Artifact {
      const times = { created_at: createdAtMs, updated_at: createdAtMs };
      return commit({ ...fields, ...times, id: randomUUID(), conversation_id: conversationId });
    },

    update(conversationId: string, id: string, change: ArtifactChange): Artifact {
      if ('status' in change) return commit({ ...requireArtifact(conversationId, id), status: change.status });
      const artifact = requireDeliverable(conversationId, id, change.expected_revision);
      const adopted_version_id = requireVersion(artifact, change.adopted_version_id).version_id;
      return commit({ ...artifact, payload: { ...artifact.payload, adopted_version_id } });
    },

    async publish(conversationId: string, id: string, publication: Publication): Promise<Artifact> {
      const path = await resolveInside(conversations.getLaunchable(conversationId).workspace, publication.path);
      const bytes = await readVersionFile(path);
      const artifact = requireDeliverable(conversationId, id, publication.expected_revision);
      if (publication.parent_version_id) requireVersion(artifact, publication.parent_version_id);
      const version: ArtifactVersion = {
        version_id: randomUUID(),
        created_at: Date.now(),
        state: 'ready',
        mime_type: mediaTypeOf(path),
        file_name: basename(path),
        file_path: path,
        checksum: hash('sha256', bytes),
      };
      const versions = [...artifact.payload.versions, version];
      return database.transaction(() => {
        store.addContent(conversationId, version.version_id, bytes);
        return commit({ ...artifact, payload: { ...artifact.payload, state: 'ready', versions } });
      });
    },

    /** The file of a version that a message refers to. */
    locateVersion: (conversationId: string, id: string, versionId: string): string =>
      requireVersion(requireDeliverable(conversationId, id), versionId).file_path,

    readContent(conversationId: string, id: string, versionId: string): { bytes: Uint8Array; mediaType: string } {
      const version = requireVersion(requireDeliverable(conversationId, id), versionId);
      const bytes = store.readContent(conversationId, versionId);
      if (!bytes) throw new ApiError('NOT_FOUND', 'This version has no content');
      return { bytes, mediaType: version.mime_type };
    },
  };
}

function requireVersion({ payload }: Artifact<'deliverable'>, versionId: string): ArtifactVersion {
  const version = payload.versions.find((each) => each.version_id === versionId);
  if (!version) throw new ApiError('NOT_FOUND', 'There is no such version');
  return version;
}

async function readVersionFile(path: string): Promise<Buffer> {
  const file = await stat(path).catch((error: unknown) => {
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR')) throw error;
  });
  if (!file?.isFile()) throw new ApiError('FILE_NOT_FOUND', `There is no file ${path}`);
  if (file.size > MAX_VERSION_BYTES) throw new ApiError('PAYLOAD_TOO_LARGE', 'A version may be 100 MB at most');
  return readFile(path);
}
