import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

const PROBE = Buffer.alloc(64 * 1024);

/** Found out by writing, since a quota or a read-only disk shows in no figure. */
export async function hasRoom(folder: string): Promise<boolean> {
  const path = join(folder, '.room');
  try {
    await writeFile(path, PROBE);
    return true;
  } catch {
    // Whatever the reason is, others could not write here either.
    return false;
  } finally {
    await rm(path, { force: true }).catch(() => {});
  }
}
