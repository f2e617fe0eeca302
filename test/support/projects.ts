import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Project, ProjectEntry } from '../../src/common/records/project.ts';
import type { BackendClient } from './backend-client.ts';
import { createConversation } from './conversations.ts';

/** The project of a new conversation that works in `folder`. */
export async function openProject(backend: BackendClient, folder: string) {
  const conversation = await createConversation(backend, { extra: { workspace: folder } });
  const url = `/api/projects/${conversation.project_id}`;
  const { project_id, explorer } = await backend.call<Project>('GET', url);
  return {
    id: project_id,
    url,
    conversationId: conversation.id,
    ref: (relative_path = '') => ({ pe_id: explorer.workspace_pe_id, relative_path }),
    path: (relativePath = '') => join(folder, relativePath),
    attach: (other: string, display_name?: string) =>
      backend.call<ProjectEntry>('POST', `${url}/folders`, { uri: pathToFileURL(other).href, display_name }),
  };
}
