import type { Dirent } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import type { Ignore } from 'ignore';
import { askDrive } from '../../base/ask-drive.ts';
import { readText } from './content.ts';
import { unlessUnreadable } from './failures.ts';

const INTERNAL_NAMES = new Set(['.git', '.hg', '.svn', '.DS_Store', 'node_modules', '__pycache__', '.venv']);

/** The ignore files that apply in a folder, nearest first. */
export type Exclusions = readonly { folder: string; rules: Ignore }[];

/** The exclusions of a folder whose entries have been read, given those of its parent. */
export async function enterFolder(folder: string, entries: readonly Dirent[], inherited: Exclusions) {
  return entries.some(({ name }) => name === '.gitignore') ? [await readIgnoreFile(folder), ...inherited] : inherited;
}

/** The exclusions of a folder somewhere inside `root`. */
export async function readExclusions(root: string, folder: string): Promise<Exclusions> {
  const isTop = folder.length <= root.length;
  const above = await (isTop ? readExclusionsAround(root) : readExclusions(root, dirname(folder)));
  return [await readIgnoreFile(folder), ...above];
}

/** Those that a project gets from the repository around it. None when it is itself excluded: it was opened, so it is meant. */
export async function readExclusionsAround(root: string): Promise<Exclusions> {
  const exclusions: Exclusions[number][] = [];
  for (let folder = root; ; folder = dirname(folder)) {
    if (folder !== root) exclusions.push(await readIgnoreFile(folder));
    const git = join(folder, '.git');
    if (await unlessUnreadable(askDrive(git, () => stat(git)))) {
      exclusions.push(await readIgnoreFile(folder, '.git/info/exclude'));
      const isExcludedItself = folder !== root && isExcluded(dirname(root), basename(root), true, exclusions);
      return isExcludedItself ? [] : exclusions;
    }
    if (folder === dirname(folder)) return [];
  }
}

/** The nearest file that says anything about the path decides. */
export function isExcluded(parent: string, name: string, isDirectory: boolean, exclusions: Exclusions): boolean {
  if (INTERNAL_NAMES.has(name)) return true;
  for (const { folder, rules } of exclusions) {
    const path = relative(folder, join(parent, name)).replaceAll(sep, '/');
    const { ignored, unignored } = rules.test(isDirectory ? `${path}/` : path);
    if (ignored || unignored) return ignored;
  }
  return false;
}

async function readIgnoreFile(folder: string, name = '.gitignore'): Promise<Exclusions[number]> {
  const { default: ignore } = await import('ignore');
  const text = await unlessUnreadable(readText(join(folder, name)));
  // Without `allowRelativePaths` a file named "..." makes the library throw.
  return { folder, rules: ignore({ allowRelativePaths: true }).add(text ?? '') };
}
