import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep, win32 } from 'node:path';
import { compareSkillFileNodes, type SkillFileNode } from '../../../common/api/skill-files.ts';

/** The way to a window is slow: a picture or a font of some megabytes would freeze it for many seconds. */
const MAX_TEXT_BYTES = 2 * 1024 ** 2;

/** Read-only access to the folder of one skill. Its location is that folder or the SKILL.md in it. */
export function createSkillFileService() {
  return {
    async list(location: string): Promise<SkillFileNode[]> {
      return listDirectory(await resolveSkillRoot(location), '');
    },
    async read(location: string, relativePath: string): Promise<string> {
      const path = await resolveExistingEntry(await resolveSkillRoot(location), relativePath);
      if ((await stat(path)).size > MAX_TEXT_BYTES) throw new Error('Skill file is too large to be shown');
      const bytes = await readFile(path);
      if (bytes.includes(0)) throw new Error('Skill file is not text');
      return bytes.toString();
    },
  };
}

function resolveSkillRoot(location: string): Promise<string> {
  if (!isAbsolute(location)) throw new Error('Skill location must be absolute');
  const path = resolve(location);
  return realpath(basename(path).toLowerCase() === 'skill.md' ? dirname(path) : path);
}

async function resolveExistingEntry(root: string, relativePath: string): Promise<string> {
  // By the rules of Windows, which know both a leading slash and a drive letter.
  if (relativePath === '' || win32.isAbsolute(relativePath)) throw new Error('Skill file path must be relative');
  const path = resolve(root, relativePath);
  if (!isWithin(root, path)) throw new Error('Skill file path is outside the skill directory');
  const realPath = await realpath(path);
  if (!isWithin(root, realPath)) throw new Error('Skill file path resolves outside the skill directory');
  return realPath;
}

async function listDirectory(folder: string, prefix: string): Promise<SkillFileNode[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  const nodes = entries
    .filter((entry) => entry.isFile() || entry.isDirectory())
    .map(async (entry): Promise<SkillFileNode> => {
      const { name } = entry;
      const relativePath = prefix + name;
      if (entry.isFile()) return { name, relativePath, type: 'file' };
      const children = await listDirectory(join(folder, name), `${relativePath}/`);
      return { name, relativePath, type: 'directory', children };
    });
  return (await Promise.all(nodes)).sort(compareSkillFileNodes);
}

function isWithin(root: string, path: string): boolean {
  const way = relative(root, path);
  return way.split(sep)[0] !== '..' && !isAbsolute(way);
}
