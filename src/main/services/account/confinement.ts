import { realpath } from 'node:fs/promises';
import { sep } from 'node:path';

/** The real paths of the files. Fails unless each lies within one of the folders, wherever its links lead. */
export async function confine(paths: readonly string[], folders: readonly string[]): Promise<string[]> {
  // What is missing is refused like what is elsewhere, so the answer tells nothing about other places.
  const find = (path: string) => realpath(path).catch(() => '');
  const roots = (await Promise.all(folders.map(find))).filter(Boolean);
  const found = await Promise.all(paths.map(find));
  if (found.every((path) => roots.some((root) => path.startsWith(root + sep)))) return found;
  throw new Error('A reference must be a file of the asset library, the uploads or the workspace');
}
