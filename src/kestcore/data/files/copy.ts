import { cp, lstat, opendir, realpath } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorMessage } from '../../../common/values.ts';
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
      const options = { recursive: true, force: false, errorOnExist: true, verbatimSymlinks: true };
      await cp(await realpath(source), target, options);
      copied.push(target);
    } catch (error) {
      failed.push({ path: source, error: errorMessage(error) });
    }
  }
  return { copied_files: copied, failed_files: failed };
}
