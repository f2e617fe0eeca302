import { existsSync } from 'node:fs';
import { mkdir, readdir, realpath, rename, rm, rmdir, writeFile } from 'node:fs/promises';
import { copyDirectoryRecursively, lookAt, verifyDirectoryFiles } from '../files/directories.ts';

/**
 * Moves the data of an old installation into an empty config folder, once. The config folder changes only when
 * the copy is complete, so that a move that failed or was cut short is tried again at the next start.
 */
export async function migrateLegacyData(oldDir: string, configDir: string): Promise<boolean> {
  if (!isOwnDirectory(oldDir)) return false;
  // The start that follows a failure fills the config folder, so being empty cannot be the only sign of work to do.
  const failureMark = `${configDir}.migration-failed`;
  const isFresh = await isEmpty(configDir);
  if (!isFresh && !existsSync(failureMark)) return false;
  try {
    await copyThroughSibling(oldDir, configDir);
    await rm(failureMark, { force: true });
  } catch (error) {
    console.error('[Orvel Rure] 数据迁移失败:', error);
    await writeFile(failureMark, '');
    return false;
  }
  // Files made since the failure kept their place, so the old folder may hold the only copy of their namesakes.
  if (!isFresh) return true;
  await rm(oldDir, { recursive: true }).catch((error) => {
    console.warn('[Orvel Rure] 原目录清理失败，请手动删除:', oldDir, error);
  });
  return true;
}

async function copyThroughSibling(oldDir: string, configDir: string): Promise<void> {
  await mkdir(configDir, { recursive: true });
  // On macOS the config folder is reached through a link, which must stay one.
  const target = await realpath(configDir);
  const draft = `${target}.migrating`;
  await rm(draft, { recursive: true, force: true });
  try {
    await copyDirectoryRecursively(oldDir, draft);
    if (!(await verifyDirectoryFiles(oldDir, draft, { compareSizes: true }))) {
      throw new Error(`The copy of ${oldDir} is not complete`);
    }
    if (await isEmpty(target)) {
      await rmdir(target);
      await rename(draft, target);
    } else {
      await copyDirectoryRecursively(draft, target, { overwrite: false });
    }
  } finally {
    await rm(draft, { recursive: true, force: true });
  }
}

/** The old folder lies in the shared temp folder, where anybody could have put one. */
function isOwnDirectory(path: string): boolean {
  const stats = lookAt(path);
  return stats?.isDirectory() === true && (process.getuid === undefined || stats.uid === process.getuid());
}

async function isEmpty(directory: string): Promise<boolean> {
  try {
    return !existsSync(directory) || (await readdir(directory)).length === 0;
  } catch (error) {
    console.warn('[Orvel Rure] Warning: Could not read new directory during migration check:', error);
    return false;
  }
}
