import { lstat, readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { SKILL_FILE } from '../skill-file.ts';
import { type Candidate, isClutter, MAX_SKILL_DEPTH, mayHoldSkills, type Source, type SourceFile } from './source.ts';

/** A skill's folder, or one that has skills below it. */
export async function openFolder(folder: string): Promise<Source> {
  return { candidates: await findSkills(folder, 0), [Symbol.dispose]() {} };
}

async function findSkills(folder: string, depth: number): Promise<Candidate[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  if (entries.some(({ name }) => name === SKILL_FILE)) {
    return [{ name: basename(folder), path: folder, listFiles: () => walk(folder, '') }];
  }
  const found: Candidate[] = [];
  for (const entry of depth < MAX_SKILL_DEPTH ? entries : []) {
    if (!mayHoldSkills(entry.name)) continue;
    const path = join(folder, entry.name);
    // A folder that we may not enter offers no skill, and the others still do.
    if (entry.isDirectory()) found.push(...(await findSkills(path, depth + 1).catch(() => [])));
    else if (entry.isSymbolicLink()) found.push(...(await findLinkedSkill(path)));
  }
  return found;
}

/** Links are not followed, but a skill behind one is reported rather than missed. */
async function findLinkedSkill(path: string): Promise<Candidate[]> {
  if (!(await lstat(join(path, SKILL_FILE)).catch(() => undefined))) return [];
  const name = basename(path);
  return [{ name, path, listFiles: () => [{ ...fileAt(path, name), isLink: true, isExecutable: false, size: 0 }] }];
}

async function* walk(folder: string, prefix: string): AsyncIterable<SourceFile> {
  for (const name of await readdir(folder)) {
    if (isClutter(name)) continue;
    const path = join(folder, name);
    const found = await lstat(path);
    if (found.isDirectory()) yield* walk(path, `${prefix}${name}/`);
    // Reading a pipe or a device would never end.
    else if (found.isFile() || found.isSymbolicLink()) {
      const isExecutable = (found.mode & 0o100) !== 0;
      yield { ...fileAt(path, prefix + name), isLink: found.isSymbolicLink(), isExecutable, size: found.size };
    }
  }
}

function fileAt(location: string, path: string): Pick<SourceFile, 'path' | 'read'> {
  return { path, read: () => readFile(location) };
}
