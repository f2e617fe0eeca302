/*
 * Carries out the changes made to a project's entries: creating, removing, renaming, moving and
 * copying. Each operation turns its references into disk paths through the given places, which
 * refuse what leaves the project's folder, before it changes anything. Renames and moves end in
 * one shared step that refuses an occupied target, while a copy picks a free name instead.
 */
import { lstat, mkdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join, parse } from 'node:path';
import { childRef, type ExplorerFileRef } from '../../../common/records/explorer.ts';
import { hasErrorCode } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import { isInside } from '../../base/folders.ts';
import { copyItem } from '../files/copy.ts';
import { unlessUnreadable } from '../files/failures.ts';
import type { Places } from './places.ts';

/** None of these replaces what exists. Windows learn of the outcome from the watchers, as of any other change. */
export function createOperations({ locateFolder, locateItem }: Places) {
  // Missing parents are made as well, so "a/b/c.txt" can be created before "a" exists.
  async function locateNew(ref: ExplorerFileRef): Promise<string> {
    const path = await locateItem(ref);
    await mkdir(dirname(path), { recursive: true });
    return path;
  }

  async function locateTransfer(from: ExplorerFileRef, toDir: ExplorerFileRef) {
    const [source, folder] = await Promise.all([locateItem(from), locateFolder(toDir)]);
    if (!(await stat(folder)).isDirectory()) throw new ApiError('BAD_REQUEST', `${toDir.relative_path} is no folder`);
    // This covers the folder itself, too: "dir" into "dir" is refused just like "dir" into
    // "dir/sub".
    if (isInside(source, folder)) throw new ApiError('BAD_REQUEST', 'A folder cannot be put into itself');
    return { source, folder };
  }

  return {
    // With "wx" the write fails when the name is taken, where a plain write would empty the
    // existing file.
    createFile: async (file: ExplorerFileRef) => writeFile(await locateNew(file), '', { flag: 'wx' }),

    // Not recursive, because a recursive mkdir succeeds silently on a directory that exists.
    mkdir: async (dir: ExplorerFileRef) => mkdir(await locateNew(dir)),

    remove: async (target: ExplorerFileRef) => rm(await locateItem(target), { recursive: true }),

    async rename(from: ExplorerFileRef, to: ExplorerFileRef): Promise<void> {
      if (from.pe_id !== to.pe_id) throw new ApiError('BAD_REQUEST', 'A rename stays in its folder of the project');
      const [source, target] = await Promise.all([locateItem(from), locateItem(to)]);
      // Must come before moveItem, whose mkdir could otherwise create the new parents inside the
      // source.
      if (isInside(source, dirname(target))) throw new ApiError('BAD_REQUEST', 'A folder cannot be put into itself');
      await moveItem(source, target);
    },

    async move(from: ExplorerFileRef, toDir: ExplorerFileRef) {
      const { source, folder } = await locateTransfer(from, toDir);
      await moveItem(source, join(folder, basename(source)));
      return { to: childRef(toDir, basename(source)) };
    },

    async copy(from: ExplorerFileRef, toDir: ExplorerFileRef) {
      const { source, folder } = await locateTransfer(from, toDir);
      const name = await findFreeName(folder, basename(source), (await lstat(source)).isDirectory());
      await copyItem(source, join(folder, name));
      return { to: childRef(toDir, name) };
    },
  };
}

async function moveItem(source: string, target: string): Promise<void> {
  const [own, other] = await Promise.all([lstat(source), unlessUnreadable(lstat(target))]);
  // Where the file system ignores case, "a" seems to be in the way of its own new name "A".
  const isOnlyRespelt = source !== target && source.toLowerCase() === target.toLowerCase() && own.ino === other?.ino;
  if (other && !isOnlyRespelt) throw new ApiError('CONFLICT', `${basename(target)} already exists`);
  await mkdir(dirname(target), { recursive: true });
  try {
    await rename(source, target);
  } catch (error) {
    // A rename cannot cross file systems. The source is deleted only after the copy has succeeded,
    // so a failed copy leaves it in place.
    if (!hasErrorCode(error, 'EXDEV')) throw error;
    await copyItem(source, target);
    await rm(source, { recursive: true });
  }
}

/**
 * "a.txt" becomes "a copy.txt", then "a copy 2.txt". A folder's name is not split at its dot:
 * "v1.2" becomes "v1.2 copy".
 */
async function findFreeName(folder: string, wanted: string, isFolder: boolean): Promise<string> {
  const { name: stem, ext } = isFolder ? { name: wanted, ext: '' } : parse(wanted);
  let name = wanted;
  for (let count = 1; await unlessUnreadable(lstat(join(folder, name))); count++) {
    name = `${stem} copy${count > 1 ? ` ${count}` : ''}${ext}`;
  }
  return name;
}
