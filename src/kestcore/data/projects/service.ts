import { randomUUID } from 'node:crypto';
import { mkdirSync, realpathSync } from 'node:fs';
import { opendir, readdir, rm } from 'node:fs/promises';
import { basename, isAbsolute, join, resolve } from 'node:path';
import type { Project, ProjectEntry } from '../../../common/records/project.ts';
import { hasErrorCode } from '../../../common/values.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { resolveInside } from '../files/service.ts';
import { createProjectStore } from './store.ts';

/** Where a conversation works. */
export interface Workspace {
  projectId: string;
  path: string;
  isTemporary: boolean;
}

export type ProjectService = ReturnType<typeof createProjectService>;

/** A project is a workspace folder and the conversations that work in it. */
export function createProjectService(database: Database, workFolder: string) {
  const store = createProjectStore(database);

  function add(path: string, isTemporary: boolean): string {
    const id = randomUUID();
    store.insert({ id, name: basename(path) || path, pe_id: randomUUID(), path, is_temporary: Number(isTemporary) });
    return id;
  }

  function requireProject(id: string) {
    const project = store.find(id);
    if (!project) throw new ApiError('NOT_FOUND', 'There is no such project');
    return project;
  }

  return {
    /** Throws WORKSPACE_PATH_UNAVAILABLE unless an agent could work there. */
    async checkFolder(path: string): Promise<void> {
      if (isAbsolute(path) && (await statusOf(path)) === 'available') return;
      throw new ApiError('WORKSPACE_PATH_UNAVAILABLE', `The folder ${path} is not available`, {
        details: { workspace_path: path },
      });
    },

    /** The project of a folder that the user chose. From now on that folder is never deleted. */
    openFolder(folder: string): Workspace {
      const realPath = realpathSync(folder);
      const known = store.findByPath(realPath);
      if (known?.is_temporary) store.makePermanent(known.id);
      return { projectId: known?.id ?? add(realPath, false), path: resolve(folder), isTemporary: false };
    },

    openTemporary(): Workspace {
      const folder = join(workFolder, 'conversations', `temp-${randomUUID()}`);
      mkdirSync(folder, { recursive: true });
      const path = realpathSync(folder);
      return { projectId: add(path, true), path, isTemporary: true };
    },

    /** Forgets a project that has lost its last conversation, and deletes its folder if that is still ours. */
    async release(id: string): Promise<void> {
      const project = store.find(id);
      if (!project || !store.removeIfUnused(id)) return;
      if (!project.is_temporary || store.hasFolderBelow(project.path)) return;
      await rm(project.path, { recursive: true, force: true }).catch((error: unknown) =>
        console.warn(`[projects] ${project.path} could not be deleted:`, error),
      );
    },

    nameOf: (id: string) => requireProject(id).name,

    /** The absolute path of the project folder that a `FileRef` names. */
    findFolder: store.findFolder,

    async get(id: string): Promise<Project> {
      const { name, pe_id } = requireProject(id);
      const entries = store.listFolders(id).map(async ({ path, ...folder }) => ({
        ...folder,
        display_name: basename(path),
        display_path: path,
        runtime_status: await statusOf(path),
      }));
      return { project_id: id, name, explorer: { workspace_pe_id: pe_id, entries: await Promise.all(entries) } };
    },

    /** One level of the workspace, folders first. */
    async listEntries(id: string, path: string, search = ''): Promise<{ name: string; type: 'directory' | 'file' }[]> {
      const folder = await resolveInside(requireProject(id).path, path);
      const entries = await readdir(folder, { withFileTypes: true }).catch((cause: unknown) => {
        if (!hasErrorCode(cause, 'ENOENT', 'ENOTDIR')) throw cause;
        throw new ApiError('FILE_NOT_FOUND', `There is no folder ${path}`, { cause });
      });
      return entries
        .filter(({ name }) => name.toLowerCase().includes(search.toLowerCase()))
        .sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || a.name.localeCompare(b.name))
        .map((entry) => ({ name: entry.name, type: entry.isDirectory() ? 'directory' : 'file' }));
    },
  };
}

async function statusOf(folder: string): Promise<ProjectEntry['runtime_status']> {
  try {
    await (await opendir(folder)).close();
    return 'available';
  } catch (error) {
    if (hasErrorCode(error, 'EACCES', 'EPERM')) return 'permission_denied';
    return hasErrorCode(error, 'ENOENT', 'ENOTDIR') ? 'missing' : 'disconnected';
  }
}
