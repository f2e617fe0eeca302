import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { type Exclusions, enterFolder, isExcluded, readExclusionsAround } from './exclusions.ts';
import { unlessUnreadable } from './failures.ts';

/** The first level is always whole; this many entries below it are cheap even for "/". */
const TREE_BUDGET = 500;
const MAX_LISTED_FILES = 20_000;
const MAX_SEARCHED_FOLDERS = 5_000;

export interface ListedFile {
  name: string;
  full_path: string;
  relative_path: string;
}

export interface TreeEntry extends ListedFile {
  is_dir: boolean;
  is_file: boolean;
  /** Absent for a folder that was not entered. */
  children?: TreeEntry[];
}

/** Breadth first, folders before files. A link is shown as what it leads to, but never entered. A skill is listed whole, and without links. */
export async function listTree(folder: string, root: string, isSkill = false): Promise<TreeEntry[]> {
  const waiting: TreeEntry[] = [];
  async function describeLevel(dirents: Dirent[]): Promise<TreeEntry[]> {
    const entries = await Promise.all(
      dirents
        .filter((dirent) => !(isSkill && dirent.isSymbolicLink()))
        .map(async (dirent) => {
          const kind = await followEntry(dirent);
          const entry = { ...describe(dirent, root), is_dir: kind.isDirectory(), is_file: kind.isFile() };
          if (dirent.isDirectory()) waiting.push(entry);
          return entry;
        }),
    );
    return entries.sort((a, b) => Number(b.is_dir) - Number(a.is_dir) || a.name.localeCompare(b.name));
  }

  const tree = await describeLevel(await readEntries(folder));
  let budget = isSkill ? Number.POSITIVE_INFINITY : TREE_BUDGET;
  for (const entry of waiting) {
    const dirents = await unlessUnreadable(readEntries(entry.full_path));
    budget -= 1 + (dirents?.length ?? 0);
    if (budget < 0) break;
    entry.children = dirents && (await describeLevel(dirents));
  }
  return tree;
}

/** The files worth mentioning, nearest first: none that Git is told to ignore, and no more than a menu can use. */
export async function listWorkspaceFiles(root: string, signal: AbortSignal): Promise<ListedFile[]> {
  const files: ListedFile[] = [];
  const waiting: { folder: string; inherited: Exclusions }[] = [
    { folder: root, inherited: await readExclusionsAround(root) },
  ];
  for (const { folder, inherited } of waiting) {
    signal.throwIfAborted();
    const dirents = await (folder === root ? readEntries(root) : unlessUnreadable(readEntries(folder)));
    if (!dirents) continue;
    const exclusions = await enterFolder(folder, dirents, inherited);

    for (const dirent of dirents) {
      if (isExcluded(folder, dirent.name, dirent.isDirectory(), exclusions)) continue;
      if (!dirent.isDirectory()) {
        if ((await followEntry(dirent)).isFile()) files.push(describe(dirent, root));
        if (files.length === MAX_LISTED_FILES) return files;
      } else if (waiting.length < MAX_SEARCHED_FOLDERS) {
        waiting.push({ folder: pathOf(dirent), inherited: exclusions });
      }
    }
  }
  return files;
}

function readEntries(folder: string): Promise<Dirent[]> {
  return readdir(folder, { withFileTypes: true });
}

async function followEntry(dirent: Dirent): Promise<Pick<Dirent, 'isFile' | 'isDirectory'>> {
  return (dirent.isSymbolicLink() && (await unlessUnreadable(stat(pathOf(dirent))))) || dirent;
}

function describe(dirent: Dirent, root: string): ListedFile {
  return { name: dirent.name, full_path: pathOf(dirent), relative_path: slashedPath(root, dirent) };
}

function slashedPath(from: string, dirent: Dirent): string {
  return relative(from, pathOf(dirent)).replaceAll(sep, '/');
}

function pathOf(dirent: Dirent): string {
  return join(dirent.parentPath, dirent.name);
}
