import type { SkillFileNode } from '../../../../common/api/skill-files.ts';
import { resolveFileLinkPath } from '../../../features/markdown/file-links.ts';
import { dropFragment, resolveLinkedPath } from '../../../state/files/document-addresses.ts';

interface FileRow {
  key: string;
  name: string;
  depth: number;
  /** Absent for a file. */
  isExpanded?: boolean;
}

export function findInitialSkillFile(tree: readonly SkillFileNode[]): string | undefined {
  const files = toFileRows(tree, () => true).filter(({ isExpanded }) => isExpanded === undefined);
  return (files.find(({ key }) => key.toLowerCase() === 'skill.md') ?? files[0])?.key;
}

export function toFileRows(nodes: readonly SkillFileNode[], isOpen: (path: string) => boolean, depth = 0): FileRow[] {
  return nodes.flatMap(({ name, relativePath: key, type, children = [] }) => {
    const isExpanded = type === 'directory' ? isOpen(key) : undefined;
    return [{ key, name, depth, isExpanded }, ...(isExpanded ? toFileRows(children, isOpen, depth + 1) : [])];
  });
}

/** The skill's own file to which a link in another one leads, whether it names its place in the skill or on the disk. */
export function findLinkedFile(
  tree: readonly SkillFileNode[],
  { directory, path, address }: { directory: string; path: string; address: string },
): string | undefined {
  const files = toFileRows(tree, () => true).filter(({ isExpanded }) => isExpanded === undefined);
  const pathOnDisk = resolveFileLinkPath(address);
  const linked = pathOnDisk ?? resolveLinkedPath(path, address);
  if (linked === undefined) return undefined;
  const find = (wanted: string) =>
    files.find(({ key }) => (pathOnDisk ? joinSkillFilePath(directory, key) : key) === wanted)?.key;
  return find(linked) ?? find(dropFragment(linked));
}

export function skillDirectoryOf(location: string): string {
  return location.replace(/[/\\]skill\.md$/i, '').replace(/[/\\]$/, '');
}

export function joinSkillFilePath(directory: string, relativePath: string): string {
  return [directory, ...relativePath.split('/')].join(directory.includes('\\') ? '\\' : '/');
}
