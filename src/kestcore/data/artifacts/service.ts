import { hash, randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { basename, relative } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { Artifact, ArtifactPayload, ArtifactStatus, ArtifactVersion } from '../../../common/records/artifact.ts';
import { hasErrorCode } from '../../../common/values.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import type { Broadcast } from '../../base/realtime/events.ts';
import type { Conversations } from '../conversations/service.ts';
import { followLinks, mediaTypeOf, resolveInside } from '../files/service.ts';
import type { MessageService } from '../messages/service.ts';
import { createArtifactStore } from './store.ts';
import { createVersionFiles } from './version-files.ts';

const MAX_VERSION_BYTES = 100 * 1024 * 1024;

export type ArtifactChange = { status: ArtifactStatus } | { adopted_version_id: string; expected_revision: number };

export interface Publication {
  /** Inside the conversation's workspace. */
  path: string;
  parent_version_id?: string;
  expected_revision: number;
}

/** What an agent hands over. With a `path` it is a version, without one a slot that waits for its file. */
type Output = Partial<Pick<ArtifactPayload, 'title' | 'kind' | 'state' | 'slot_id'>> & {
  path?: string;
  source_run_id?: string;
};

type VersionFile = { path: string; bytes: Buffer };

type NewArtifact<Each = Artifact> = Each extends Artifact ? Pick<Each, 'kind' | 'status' | 'payload'> : never;

export type ArtifactService = ReturnType<typeof createArtifactService>;

export function createArtifactService(
  database: Database,
  conversations: Pick<Conversations, 'assertExists' | 'getPlaced' | 'onWillRemove'>,
  messages: Pick<MessageService, 'timeOfNext'>,
  broadcast: Broadcast,
  dataFolder: string,
) {
  const store = createArtifactStore(database);
  const files = createVersionFiles(dataFolder);
  conversations.onWillRemove(({ id }) => files.forget(id));

  function list(conversationId: string): Artifact[] {
    conversations.assertExists(conversationId);
    return store.list(conversationId);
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
  function commit<Changed extends Artifact>(changed: Changed): Changed {
    const artifact = structuredClone({ ...changed, updated_at: Math.max(Date.now(), changed.updated_at) });
    if (artifact.kind === 'deliverable') artifact.payload.revision += 1;
    store.save(artifact);
    broadcast('conversation.artifact', artifact);
    return artifact;
  }

  async function readFromWorkspace(conversationId: string, given: string): Promise<VersionFile> {
    const path = await resolveInside(conversations.getPlaced(conversationId).workspace, given);
    return { path, bytes: await readVersionFile(path) };
  }

  function addVersion(artifact: Artifact<'deliverable'>, { path, bytes }: VersionFile, source_run_id?: string) {
    const version_id = randomUUID();
    const version: ArtifactVersion = {
      version_id,
      created_at: messages.timeOfNext(artifact.conversation_id),
      state: 'ready',
      mime_type: mediaTypeOf(path),
      file_name: basename(path),
      file_path: files.pathOf(artifact.conversation_id, version_id, basename(path)),
      source_run_id,
      checksum: hash('sha256', bytes),
    };
    files.ensure(version.file_path, bytes);
    const payload: ArtifactPayload = {
      ...artifact.payload,
      state: 'ready',
      versions: [...artifact.payload.versions, version],
    };
    return database.transaction(() => {
      store.addContent(artifact.conversation_id, version_id, bytes);
      return commit({ ...artifact, payload });
    });
  }

  /** Makes a deliverable, or adds to the one in that slot. A file that names no slot has its path for one. */
  async function deliver(conversationId: string, output: Output): Promise<Artifact<'deliverable'>> {
    const workspace = await followLinks(conversations.getPlaced(conversationId).workspace);
    const file = output.path === undefined ? undefined : await readFromWorkspace(conversationId, output.path);
    const slot_id = output.slot_id ?? (file ? relative(workspace, file.path) : randomUUID());
    const deliverables = list(conversationId).filter((each) => each.kind === 'deliverable');
    const known = deliverables.find(({ payload }) => payload.slot_id === slot_id);
    const title = output.title ?? known?.payload.title ?? (file && basename(file.path));
    if (title === undefined) throw new ApiError('BAD_REQUEST', 'A result needs a path or a title');

    const isPicture = file && mediaTypeOf(file.path).startsWith('image/');
    const kind = output.kind ?? known?.payload.kind ?? (isPicture ? 'image' : 'document');
    const now = messages.timeOfNext(conversationId);
    const artifact: Artifact<'deliverable'> = {
      id: randomUUID(),
      conversation_id: conversationId,
      kind: 'deliverable',
      created_at: now,
      updated_at: now,
      ...known,
      status: 'active',
      payload: {
        slot_id,
        position: deliverables.length,
        revision: 0,
        versions: [],
        ...known?.payload,
        title,
        kind,
        state: output.state ?? 'waiting',
      },
    };
    return file ? addVersion(artifact, file, output.source_run_id) : commit(artifact);
  }

  return {
    list,
    deliver,

    /** Its time decides where among the rows its card stands. */
    add(conversationId: string, fields: NewArtifact, createdAtMs = messages.timeOfNext(conversationId)): Artifact {
      const times = { created_at: createdAtMs, updated_at: createdAtMs };
      return commit({ ...fields, ...times, id: randomUUID(), conversation_id: conversationId });
    },

    update(conversationId: string, id: string, change: ArtifactChange): Artifact {
      if ('status' in change) return commit({ ...requireArtifact(conversationId, id), status: change.status });
      const artifact = requireDeliverable(conversationId, id, change.expected_revision);
      const adopted_version_id = requireVersion(artifact, change.adopted_version_id).version_id;
      return commit({ ...artifact, payload: { ...artifact.payload, adopted_version_id } });
    },

    /** No work goes on that would fill the slots still open. A later file makes them ready all the same. */
    endSlots(conversationId: string): void {
      for (const artifact of store.list(conversationId)) {
        if (artifact.kind !== 'deliverable' || artifact.payload.versions.length > 0) continue;
        const { state } = artifact.payload;
        if (state !== 'waiting' && state !== 'running') continue;
        commit({ ...artifact, payload: { ...artifact.payload, state: 'failed' } });
      }
    },

    /** Takes the chosen versions along to a fork. Other calls are let in between. */
    async copyDelivered(fromId: string, toId: string, isTaken: (version: ArtifactVersion) => boolean): Promise<void> {
      for (const artifact of store.list(fromId)) {
        if (artifact.kind !== 'deliverable') continue;
        const versions = artifact.payload.versions.filter(isTaken);
        if (versions.length === 0) continue;
        for (const version of versions) {
          await setImmediate();
          const bytes = store.readContent(fromId, version.version_id);
          if (!bytes) continue;
          store.addContent(toId, version.version_id, bytes);
          version.file_path = files.pathOf(toId, version.version_id, version.file_name);
          files.ensure(version.file_path, bytes);
        }
        store.save({ ...artifact, conversation_id: toId, payload: { ...artifact.payload, versions } });
      }
    },

    async publish(conversationId: string, id: string, publication: Publication): Promise<Artifact> {
      const file = await readFromWorkspace(conversationId, publication.path);
      const artifact = requireDeliverable(conversationId, id, publication.expected_revision);
      if (publication.parent_version_id) requireVersion(artifact, publication.parent_version_id);
      return addVersion(artifact, file);
    },

    /** The file of a version that a message refers to, and the deliverable that it is a version of. */
    locateVersion(conversationId: string, id: string, versionId: string) {
      const artifact = requireDeliverable(conversationId, id);
      const { file_name } = requireVersion(artifact, versionId);
      const path = files.pathOf(conversationId, versionId, file_name);
      const bytes = store.readContent(conversationId, versionId);
      if (bytes) files.ensure(path, bytes);
      return { path, title: artifact.payload.title, slotId: artifact.payload.slot_id };
    },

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
