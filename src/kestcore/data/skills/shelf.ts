import { existsSync, renameSync } from 'node:fs';
import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { listFolder } from './reader.ts';

export type Shelf = ReturnType<typeof createShelf>;

/**
 * Puts folders in place and takes them away so that a crash leaves each whole or absent, never half. The work is done
 * in `workFolder`, which must be on the same disk.
 */
export function createShelf(skillsFolder: string, workFolder: string) {
  const replaced = join(workFolder, 'replaced');

  /** No system swaps two folders in one step. After a crash between the two, the old skill goes back. */
  async function recover(): Promise<void> {
    for (const name of await listFolder(replaced)) {
      if (!existsSync(join(skillsFolder, name))) await rename(join(replaced, name), join(skillsFolder, name));
    }
    await removeFolder(workFolder);
  }

  async function withScratch(work: (folder: string) => Promise<void>): Promise<void> {
    await mkdir(replaced, { recursive: true });
    const scratch = await mkdtemp(join(workFolder, 'scratch-'));
    try {
      await work(scratch);
    } finally {
      await removeFolder(scratch);
    }
  }

  /** `fill` creates the folder that it is given, which then takes the place of `target`. */
  function put(target: string, fill: (folder: string) => Promise<void>): Promise<void> {
    return withScratch(async (scratch) => {
      const [fresh, former] = [join(scratch, 'new'), join(replaced, basename(target))];
      await fill(fresh);
      await mkdir(dirname(target), { recursive: true });
      if (!existsSync(target)) return renameSync(fresh, target);
      renameSync(target, former);
      try {
        renameSync(fresh, target);
      } catch (error) {
        renameSync(former, target);
        throw error;
      }
      renameSync(former, join(scratch, 'old'));
    });
  }

  const remove = (target: string) => withScratch((scratch) => rename(target, join(scratch, 'old')));

  return { recover, put, remove };
}

export function removeFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 3 });
}
