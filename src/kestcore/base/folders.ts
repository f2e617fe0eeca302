import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, isAbsolute, relative, sep } from 'node:path';

export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/**
 * Makes the folders that an agent's new file lacks, but never the workspace: one that was moved or deleted while the
 * agent works would come back with nothing but this file, and the work would be in two places.
 */
export async function makeFoldersFor(file: string, workspace: string): Promise<void> {
  if (isInside(workspace, file) && !existsSync(workspace)) {
    throw new Error(`The workspace ${workspace} was moved or deleted, so nothing can be written there`);
  }
  await mkdir(dirname(file), { recursive: true });
}
