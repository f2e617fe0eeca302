import { cp, lstat, opendir, realpath, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorMessage, hasErrorCode } from '../../../common/values.ts';
import { unlessUnreadable } from './failures.ts';

/** Copies files and folders one by one. What would replace something is reported as failed instead. */
export async function copyInto(folder: string, sources: readonly string[]) {
  // Fails when the target is no folder, which copying would quietly create.
  await (await opendir(folder)).close();
  const copied: string[] = [];
  const failed: { path: string; error: string }[] = [];
  for (const source of sources) {
    const target = join(folder, basename(source));
    try {
      if (await unlessUnreadable(lstat(target))) throw new Error(`${basename(target)} already exists`);
      await copyItem(await realpath(source), target);
      copied.push(target);
    } catch (error) {
      failed.push({ path: source, error: errorMessage(error) });
    }
  }
  return { copied_files: copied, failed_files: failed };
}

/** To a place where nothing is yet. */
export async function copyItem(source: string, target: string): Promise<void> {
  try {
    await cp(source, target, { recursive: true, force: false, errorOnExist: true, verbatimSymlinks: true });
  } catch (error) {
    // Half a copy would pass for a whole one. What another has put there meanwhile is not ours to remove.
    if (!hasErrorCode(error, 'EEXIST', 'ERR_FS_CP_EEXIST')) await rm(target, { recursive: true, force: true });
    throw error;
  }
}
