import { readdir, realpath, stat } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';

export interface TreeNode {
  name: string;
  fullPath: string;
  relativePath: string;
  isDir: boolean;
  isFile: boolean;
  children?: TreeNode[];
}

interface SearchCounters {
  file: number;
  dir: number;
}

export interface TreeOptions {
  root?: string;
  /** Does not apply while searching. */
  maxDepth?: number;
  fileService?: { shouldIgnoreFile(path: string): boolean };
  search?: {
    text: string;
    onProcess?(progress: SearchCounters & { match?: TreeNode }): void;
    process?: SearchCounters;
  };
  abortController?: AbortController;
}

/**
 * A folder's tree; with a search text, pruned to the paths that lead to a matching name. Null for a non-folder.
 * @public
 */
export async function readDirectoryRecursive(directory: string, options: TreeOptions = {}): Promise<TreeNode | null> {
  const { root = directory, maxDepth = 1, fileService, search, abortController } = options;
  const counters = search?.process ?? { file: 0, dir: 1 };

  function checkAbort(): void {
    if (abortController?.signal.aborted) throw new Error('readDirectoryRecursive aborted!');
  }

  async function examine(fullPath: string): Promise<TreeNode | undefined> {
    // An entry that vanished or may not be examined is left out of the tree.
    const stats = await stat(fullPath).catch(() => undefined);
    if (!stats) return undefined;
    const isDir = stats.isDirectory();
    const node = { name: basename(fullPath), fullPath, relativePath: relative(root, fullPath), isDir, isFile: !isDir };
    return isDir ? { ...node, children: [] } : node;
  }

  async function entriesOf(folder: TreeNode): Promise<TreeNode[]> {
    checkAbort();
    // An unreadable folder is shown without children.
    const names = await readdir(folder.fullPath).catch(() => []);
    checkAbort();
    const entries: TreeNode[] = [];
    for (const name of names) {
      checkAbort();
      const path = join(folder.fullPath, name);
      if (name === 'node_modules' || fileService?.shouldIgnoreFile(path)) continue;
      const entry = await examine(path);
      if (entry) entries.push(entry);
    }
    return entries.sort((a, b) => Number(b.isDir) - Number(a.isDir) || a.name.localeCompare(b.name));
  }

  async function list(folder: TreeNode, depth: number): Promise<void> {
    if (depth <= 0) return;
    folder.children = await entriesOf(folder);
    for (const child of folder.children) if (child.isDir) await list(child, depth - 1);
  }

  /** Whether the node matches or leads to a match. `ancestors` keeps a link to a parent from being walked for ever. */
  async function find(node: TreeNode, text: string, ancestors: string[]): Promise<boolean> {
    const isMatch = node.name.includes(text);
    search?.onProcess?.({ ...counters, match: isMatch ? node : undefined });
    if (isMatch || node.isFile) return isMatch;

    const real = await realpath(node.fullPath).catch(() => node.fullPath);
    if (ancestors.includes(real)) return false;
    const hits: TreeNode[] = [];
    node.children = hits;
    for (const entry of await entriesOf(node)) {
      counters[entry.isDir ? 'dir' : 'file']++;
      if (!(await find(entry, text, [...ancestors, real]))) continue;
      hits.push(entry);
      search?.onProcess?.({ ...counters, match: node });
    }
    return hits.length > 0;
  }

  checkAbort();
  const tree = await examine(directory);
  if (!tree?.isDir) return null;
  if (search?.text) await find(tree, search.text, []);
  else await list(tree, maxDepth);
  return tree;
}
