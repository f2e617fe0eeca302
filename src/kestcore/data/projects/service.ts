import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, realpathSync } from 'node:fs';
import { opendir, readdir, realpath, rm } from 'node:fs/promises';
import { basename, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { foldName } from '../../../common/fold-name.ts';
import type { FileRef } from '../../../common/records/file.ts';
import type { Project, ProjectEntry } from '../../../common/records/project.ts';
import { hasErrorCode } from '../../../common/values.ts';
import { askDrive } from '../../base/ask-drive.ts';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { isInside } from '../../base/folders.ts';
import { createListeners } from '../../base/listeners.ts';
import { nameTemporaryWorkspace } from '../../base/temporary-workspace.ts';
import { unlessUnreadable } from '../files/failures.ts';
import { followLinks, resolveInside } from '../files/service.ts';
import { createProjectStore, type StoredFolder } from './store.ts';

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
  const folderListeners = new Set<(projectId: string) => void>();
  const releases = createListeners<string>('the end of a project');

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

  function listFolders(id: string): StoredFolder[] {
    return store.listFolders(requireProject(id).id);
  }

  function tellFoldersChanged(id: string): void {
    for (const listener of folderListeners) listener(id);
  }

  return {
    checkFolder,
    listFolders,

    /** The project of a folder that the user chose. From now on that folder is never deleted. */
    openFolder(folder: string): Workspace {
      const realPath = existsSync(folder) ? realpathSync(folder) : resolve(folder);
      const known = store.findByPath(realPath);
      if (known?.is_temporary) store.makePermanent(known.id);
      return { projectId: known?.id ?? add(realPath, false), path: resolve(folder), isTemporary: false };
    },

    openTemporary(): Workspace {
      const folder = join(workFolder, 'conversations', nameTemporaryWorkspace());
      mkdirSync(folder, { recursive: true });
      const path = realpathSync(folder);
      return { projectId: add(path, true), path, isTemporary: true };
    },

    /** Forgets a project that has lost its last conversation, and deletes its folder if that is still ours. */
    async release(id: string): Promise<void> {
      const project = store.find(id);
      if (!project || !store.removeIfUnused(id)) return;
      await releases.tell(id);
      if (!project.is_temporary || store.hasFolderWithin(project.path)) return;
      await rm(project.path, { recursive: true, force: true }).catch((error: unknown) =>
        console.warn(`[projects] ${project.path} could not be deleted:`, error),
      );
    },

    /** Hears the id of each project that has lost its last conversation, archived ones included. */
    onReleased: releases.add,

    nameOf: (id: string) => requireProject(id).name,

    /** The absolute path of the project folder that a `FileRef` names. */
    findFolder: store.findFolder,

    async get(id: string): Promise<Project> {
      const { name, pe_id } = requireProject(id);
      const entries = await Promise.all(store.listFolders(id).map(describeFolder));
      return { project_id: id, name, explorer: { workspace_pe_id: pe_id, entries } };
    },

    async attachFolder(id: string, uri: string, displayName?: string | null): Promise<ProjectEntry> {
      const chosen = pathOfUri(uri);
      await checkFolder(chosen);
      const path = await realpath(chosen);
      const overlapping = listFolders(id).find((other) => isInside(other.path, path) || isInside(path, other.path));
      if (overlapping?.path === path) throw new ApiError('project_explorer_duplicate', `${path} is in the project`);
      if (overlapping) throw new ApiError('project_explorer_overlap', `${path} overlaps ${overlapping.path}`);

      const folder: StoredFolder = { pe_id: randomUUID(), path, role: 'attached', display_name: displayName || null };
      store.insertFolder(id, folder);
      // Chosen by the user, another conversation's temporary folder is no longer ours to delete.
      const owner = store.findByPath(path);
      if (owner) store.makePermanent(owner.id);
      tellFoldersChanged(id);
      return describeFolder(folder);
    },

    /** Nothing on the disk is touched. */
    detachFolder(id: string, peId: string): void {
      const folder = listFolders(id).find(({ pe_id }) => pe_id === peId);
      if (!folder) throw new ApiError('NOT_FOUND', 'There is no such folder in the project');
      if (folder.role === 'workspace') throw new ApiError('BAD_REQUEST', 'The workspace cannot leave its project');
      store.removeFolder(peId);
      tellFoldersChanged(id);
    },

    onFoldersChanged(listener: (projectId: string) => void): () => void {
      folderListeners.add(listener);
      return () => void folderListeners.delete(listener);
    },

    /** A local path inside one of the project's folders as a reference to that folder; anything else as it is. */
    async resolveRef(id: string, file: FileRef): Promise<FileRef> {
      const folders = listFolders(id);
      if (file.kind !== 'local' || !isAbsolute(file.path)) return file;
      const path = await unlessUnreadable(followLinks(resolve(file.path)));
      const folder = path && folders.find((candidate) => isInside(candidate.path, path));
      if (!folder) return file;
      return { kind: 'project', pe_id: folder.pe_id, relative_path: relative(folder.path, path).replaceAll(sep, '/') };
    },

    /** One level of the workspace, folders first. */
    async listEntries(id: string, path: string, search = ''): Promise<{ name: string; type: 'directory' | 'file' }[]> {
      const folder = await resolveInside(requireProject(id).path, path);
      const entries = await readdir(folder, { withFileTypes: true }).catch((cause: unknown) => {
        if (!hasErrorCode(cause, 'ENOENT', 'ENOTDIR')) throw cause;
        throw new ApiError('FILE_NOT_FOUND', `There is no folder ${path}`, { cause });
      });
      return entries
        .filter(({ name }) => foldName(name).includes(foldName(search)))
        .sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || a.name.localeCompare(b.name))
        .map((entry) => ({ name: entry.name, type: entry.isDirectory() ? 'directory' : 'file' }));
    },
  };
}

/** Throws WORKSPACE_PATH_UNAVAILABLE unless an agent could work there. */
async function checkFolder(path: string): Promise<void> {
  if (isAbsolute(path) && (await statusOf(path)) === 'available') return;
  throw new ApiError('WORKSPACE_PATH_UNAVAILABLE', `The folder ${path} is not available`, {
    details: { workspace_path: path },
  });
}

function pathOfUri(uri: string): string {
  try {
    return fileURLToPath(uri);
  } catch (cause) {
    throw new ApiError('BAD_REQUEST', `${uri} names no folder of this machine`, { cause });
  }
}

async function describeFolder({ pe_id, path, role, display_name }: StoredFolder): Promise<ProjectEntry> {
  const runtime_status = await statusOf(path);
  return { pe_id, role, display_name: display_name ?? basename(path), display_path: path, runtime_status };
}

async function statusOf(folder: string): Promise<ProjectEntry['runtime_status']> {
  try {
    await askDrive(folder, async () => (await opendir(folder)).close());
    return 'available';
  } catch (error) {
    if (hasErrorCode(error, 'EACCES', 'EPERM')) return 'permission_denied';
    return hasErrorCode(error, 'ENOENT', 'ENOTDIR') ? 'missing' : 'disconnected';
  }
}
