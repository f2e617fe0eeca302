import type { FileRef } from '../../common/records/file.ts';

export { resolveInside } from './confinement.ts';
export { fileRefSchema } from './file-ref.ts';
export { mediaTypeOf } from './media-types.ts';

export interface FileService {
  /** The absolute path of a reference or a plain path. Throws PATH_OUTSIDE_SANDBOX; the file need not exist. */
  resolve(file: FileRef | string): Promise<string>;
}
