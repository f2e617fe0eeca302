import { existsSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';
import type { FileRef } from '../../../common/records/file.ts';
import { ApiError } from '../../base/errors.ts';
import { resolveInside } from './confinement.ts';

export { followLinks, resolveInside } from './confinement.ts';
export { absolutePathSchema, fileRefSchema, pathSchema, projectEntrySchema } from './file-ref.ts';
export { mediaTypeOf } from './media-types.ts';

export interface FileService {
  /** The absolute path of a reference or a plain path. Throws PATH_OUTSIDE_SANDBOX; the file need not exist. */
  resolve(file: FileRef | string): Promise<string>;
  /** For what makes files: a folder of a project that was moved must not come back as an empty one beside it. */
  resolveForWriting(file: FileRef): Promise<string>;
}

export function createFileService(findProjectFolder: (entryId: string) => string | undefined): FileService {
  async function resolveFile(file: FileRef | string): Promise<string> {
    if (typeof file === 'string') return requireAbsolute(file);
    if (file.kind !== 'project') return requireAbsolute(file.path);
    const folder = findProjectFolder(file.pe_id);
    if (!folder) throw new ApiError('FILE_NOT_FOUND', 'There is no such project folder');
    return resolveInside(folder, file.relative_path);
  }

  return {
    resolve: resolveFile,
    async resolveForWriting(file) {
      const path = await resolveFile(file);
      const folder = file.kind === 'project' && findProjectFolder(file.pe_id);
      if (!folder || existsSync(folder)) return path;
      throw new ApiError('WORKSPACE_PATH_UNAVAILABLE', `The folder ${folder} is not available`, {
        details: { workspace_path: folder },
      });
    },
  };
}

/** The backend's own working folder means nothing to a caller. */
function requireAbsolute(path: string): string {
  if (!isAbsolute(path)) throw new ApiError('BAD_REQUEST', `${path} is not an absolute path`);
  return resolve(path);
}
