import { basename, isAbsolute, join, posix } from 'node:path';
import { type ExplorerFileRef, parentRef } from '../../../common/records/explorer.ts';
import { ApiError } from '../../base/errors.ts';
import type { FileService } from '../files/service.ts';

export type Places = ReturnType<typeof createPlaces>;

/** Where references lie on the disk. Typed names get here unfiltered; what leaves its folder is refused. */
export function createPlaces(files: FileService) {
  /** Through a link, if it is one. */
  const locateFolder = async (ref: ExplorerFileRef) => files.resolve({ kind: 'project', ...normalize(ref) });

  /** The entry itself, also when it is a link: to remove or rename a link must not touch what it leads to. */
  async function locateItem(ref: ExplorerFileRef): Promise<string> {
    const item = normalize(ref);
    if (!item.relative_path) throw new ApiError('FORBIDDEN', 'A folder of the project cannot itself be changed');
    const folder = await files.resolveForWriting({ kind: 'project', ...parentRef(item) });
    return join(folder, basename(item.relative_path));
  }

  return { locateFolder, locateItem };
}

function normalize({ pe_id, relative_path }: ExplorerFileRef): ExplorerFileRef {
  const slashed = process.platform === 'win32' ? relative_path.replaceAll('\\', '/') : relative_path;
  const path = posix.normalize(slashed).replace(/\/$/, '');
  if (isAbsolute(slashed) || `${path}/`.startsWith('../')) {
    throw new ApiError('PATH_OUTSIDE_SANDBOX', `${relative_path} is outside the project's folder`);
  }
  return { pe_id, relative_path: path === '.' ? '' : path };
}
