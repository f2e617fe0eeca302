import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, isAbsolute, relative, sep } from 'node:path';

export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/**
 * Makes the folders that an agent's new file lacks, but never one of its project: a project folder that was moved or
 * deleted while the agent works would come back with nothing but this file, and the work would be in two places.
 */
export async function makeFoldersFor(file: string, projectFolders: readonly string[]): Promise<void> {
  const lost = projectFolders.find((folder) => isInside(folder, file) && !existsSync(folder));
  if (lost) throw new Error(`The project folder ${lost} was moved or deleted, so nothing can be written there`);
  await mkdir(dirname(file), { recursive: true });
}
