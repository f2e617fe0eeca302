import { existsSync, type Stats } from 'node:fs';
import { mkdir, stat } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative, sep } from 'node:path';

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

/** The folder itself and those above it, up to its repository's root, whose ".git" comes with them, or to the top. */
export async function climbToRepository(start: string): Promise<{ folders: string[]; git?: Stats }> {
  const folders: string[] = [];
  for (let folder = start; folder !== folders.at(-1); folder = dirname(folder)) {
    folders.push(folder);
    const git = await stat(join(folder, '.git')).catch(() => undefined);
    if (git) return { folders, git };
  }
  return { folders };
}
