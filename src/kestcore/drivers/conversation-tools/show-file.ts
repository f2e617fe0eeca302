import { basename, extname, resolve } from 'node:path';
import { findContentType } from '../../../common/preview-extensions.ts';
import type { FileRef } from '../../../common/records/file.ts';
import type { PreviewContentType, PreviewTabMetadata } from '../../../common/records/preview.ts';
import type { Broadcast } from '../../base/realtime/events.ts';
import type { ConversationService } from '../../data/conversations/service.ts';
import { resolveInside } from '../../data/files/confinement.ts';
import { readDataUrl, readMetadata, readText, statRegularFile } from '../../data/files/content.ts';
import type { ProjectService } from '../../data/projects/service.ts';

/** The lowest limit that the user can set for texts. */
const MAX_TEXT_BYTES = 1024 * 1024;
/** It goes over the socket of every window. */
const MAX_PICTURE_BYTES = 5 * 1024 * 1024;
const UNREAD_TYPES: readonly PreviewContentType[] = ['pdf', 'word', 'ppt', 'excel', 'unsupported'];

export interface ShowFileParts {
  broadcast: Broadcast;
  conversations: Pick<ConversationService, 'find' | 'getPlaced'>;
  projects: Pick<ProjectService, 'resolveRef'>;
}

/** Has the windows open a file of the conversation's workspace. Throws what the agent should be told. */
export async function showFile({ broadcast, conversations, projects }: ShowFileParts, id: string, given: string) {
  const { workspace } = conversations.getPlaced(id);
  const path = await resolveInside(workspace, given);
  const name = basename(path);
  const language = extname(name).slice(1).toLowerCase();
  const content_type = findContentType(language);
  // The stamp first: an older one only refuses a save, a newer one would let it overwrite.
  const { last_modified } = await readMetadata(path);
  const content = await readForTab(path, content_type);

  const local: FileRef = { kind: 'local', path };
  const project_id = conversations.find(id)?.project_id;
  const metadata = {
    title: name,
    file_name: name,
    fileRef: project_id ? await projects.resolveRef(project_id, local) : local,
    // Spelt as the agent's later writes are announced.
    file_path: resolve(workspace, given),
    workspace,
    language,
    lastModified: last_modified,
  } satisfies PreviewTabMetadata;
  if (broadcast('preview.open', { content, content_type, metadata, project_id, workspace }) === 0) {
    throw new Error('Not opened, since the user has no window open. Link to its absolute path in your reply instead.');
  }
}

/** Windows ignore a request without content, so a document, which its viewer reads by itself, gives its name. */
async function readForTab(path: string, type: PreviewContentType): Promise<string> {
  const { size } = await statRegularFile(path);
  if (size === 0) throw new Error('The file is empty');
  if (UNREAD_TYPES.includes(type)) return basename(path);
  if (size > (type === 'image' ? MAX_PICTURE_BYTES : MAX_TEXT_BYTES)) {
    throw new Error('The file is too large to open from here. Link to its absolute path in your reply instead.');
  }
  return type === 'image' ? readDataUrl(path) : readText(path);
}
