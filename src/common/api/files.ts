/*
 * Describes the backend calls for files: listing, reading, writing, copying, and handing a path to
 * the desktop. Some address a file by path with an optional workspace, others by a FileRef or a
 * project entry. listWorkspaceFiles and getContentMetadata turn snake case answers into camel
 * case, while getFilesByDir passes its entries on as they come.
 */
import { httpPost, httpPut } from '../backend-client/descriptors.ts';
import { withResponseMap } from '../bridge/endpoints.ts';
import type { FileRef } from '../records/file.ts';

type ProjectEntryRef = { pe_id: string; relative_path: string };
type PathIn = { path: string; workspace?: string };

/** An entry of a folder tree. The backend spells its fields in snake case; older ones used camel case. */
export interface DirectoryEntry {
  /**
   * Apart from this name every field is optional, so code that reads an entry must allow for
   * either spelling and for neither.
   */
  name: string;
  full_path?: string;
  relative_path?: string;
  is_dir?: boolean;
  is_file?: boolean;
  relativePath?: string;
  isDir?: boolean;
  isFile?: boolean;
  /**
   * Entries nest to any depth, so a reader has to walk them recursively.
   */
  children?: DirectoryEntry[];
}

/**
 * The wire form only: callers of getContentMetadata see lastModified and isDirectory, with the
 * other fields unchanged.
 */
interface ApiFileMetadata {
  name: string;
  path: string;
  size: number;
  type: string;
  last_modified: number;
  is_directory: boolean;
}

/**
 * writeContent tests for a number and not for a truthy value, so ifMatch 0 still sends If-Match:
 * 0; null or undefined sends no such header, and the write is then unconditional.
 * copyFilesToProject lists its failures in the answer, so a call that resolves may still have left
 * files uncopied.
 */
export const files = {
  getFilesByDir: httpPost<DirectoryEntry[], { dir: string; root: string }>('/api/fs/dir'),
  reveal: httpPost<void, ProjectEntryRef>('/api/fs/reveal'),
  copyAbsolutePath: httpPost<void, ProjectEntryRef>('/api/fs/copy-absolute-path'),
  openSystem: httpPost<void, { file: FileRef }>('/api/fs/open-system'),
  listWorkspaceFiles: withResponseMap(
    httpPost<{ name: string; full_path: string; relative_path: string }[], { root: string }>('/api/fs/list'),
    (entries) =>
      entries.map(({ name, full_path, relative_path }) => ({ name, fullPath: full_path, relativePath: relative_path })),
  ),
  /** Answers a data URL. */
  getImageBase64: httpPost<string | null, PathIn>('/api/fs/image-base64'),
  fetchRemoteImage: httpPost<string, { url: string }>('/api/fs/fetch-remote-image'),
  readFile: httpPost<string | null, PathIn>('/api/fs/read'),
  writeFile: httpPost<boolean, PathIn & { data: string }>('/api/fs/write'),
  getFileMetadata: httpPost<{ size: number }, PathIn>('/api/fs/metadata'),
  readContent: httpPost<string, { file: FileRef; encoding?: 'utf8' | 'dataurl' }>('/api/fs/content'),
  /** With `ifMatch`, the time of the version that was edited, a write over a newer one is refused. */
  writeContent: httpPut<boolean, { file: FileRef; data: string; ifMatch?: number | null }>(
    '/api/fs/content',
    ({ file, data }) => ({ file, data }),
    ({ ifMatch }) => (typeof ifMatch === 'number' ? { headers: { 'If-Match': String(ifMatch) } } : undefined),
  ),
  getContentMetadata: withResponseMap(
    httpPost<ApiFileMetadata, { file: FileRef }>('/api/fs/content/metadata'),
    ({ last_modified, is_directory, ...metadata }) => ({
      ...metadata,
      lastModified: last_modified,
      isDirectory: is_directory,
    }),
  ),
  copyFilesToProject: httpPost<
    { copied_files: string[]; failed_files: unknown[] },
    { file_paths: string[]; target: ProjectEntryRef }
  >('/api/fs/copy'),
};

/**
 * Three of these take a bare string and wrap it for the backend: openFile.invoke('/a') sends {
 * file_path: '/a' }.
 */
export const shell = {
  openFile: httpPost<void, string>('/api/shell/open-file', (file_path) => ({ file_path })),
  showItemInFolder: httpPost<void, string>('/api/shell/show-item-in-folder', (file_path) => ({ file_path })),
  openExternal: httpPost<void, string>('/api/shell/open-external', (url) => ({ url })),
  checkToolInstalled: httpPost<boolean, { tool: string }>('/api/shell/check-tool-installed'),
  openFolderWith: httpPost<void, { folder_path: string; tool: string }>('/api/shell/open-folder-with'),
};
