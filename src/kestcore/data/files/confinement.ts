import { readlink, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { errorMessage, hasErrorCode } from '../../../common/values.ts';
import { askDrive } from '../../base/ask-drive.ts';
import { ApiError } from '../../base/errors.ts';
import { isInside } from '../../base/folders.ts';

const MAX_LINK_HOPS = 40;

/**
 * The real path of `path` (absolute, or relative to `folder`), which need not exist yet.
 * Throws PATH_OUTSIDE_SANDBOX when it leads out of the folder, by ".." or through a link.
 */
export async function resolveInside(folder: string, path: string): Promise<string> {
  const [realFolder, target] = await Promise.all([followLinks(resolve(folder)), followLinks(resolve(folder, path))]);
  if (!isInside(realFolder, target)) throw new ApiError('PATH_OUTSIDE_SANDBOX', `${path} is outside ${folder}`);
  return target;
}

/** Like `realpath`, but also for what does not exist: a write would follow a dangling link, so this does too. */
export async function followLinks(path: string, hops = 0): Promise<string> {
  try {
    return await askDrive(path, () => realpath(path));
  } catch (error) {
    if (hasErrorCode(error, 'ELOOP', 'ENAMETOOLONG', 'ERR_INVALID_ARG_VALUE')) {
      throw new ApiError('BAD_REQUEST', `The path cannot be used: ${errorMessage(error)}`, { cause: error });
    }
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR') || dirname(path) === path) throw error;
  }
  const parent = await followLinks(dirname(path), hops);
  const place = join(parent, basename(path));
  // Failing to read it as a link is the ordinary case: nothing is there.
  const linked = await readlink(place).catch(() => undefined);
  if (linked === undefined) return place;
  if (hops >= MAX_LINK_HOPS) throw new ApiError('BAD_REQUEST', `${path} leads through too many links`);
  return followLinks(resolve(parent, linked), hops + 1);
}
