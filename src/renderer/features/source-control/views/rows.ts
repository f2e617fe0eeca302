/*
 * Turns repositories and groups of changed files into flat arrays of rows, in which `depth` stands
 * for the nesting. Repositories are sorted and followed by their worktrees. Changes are either
 * mapped one to one or, for the tree, first sorted into nested directories, whose single-child
 * chains are joined before the open ones are flattened. Nothing is kept between calls: what is
 * open or collapsed comes in as an argument.
 */
import { joinRelativePath } from '../../../../common/records/explorer.ts';
import type { ScmRepository, ScmResource } from '../../../../common/records/source-control.ts';
import { getResourceName, getResourcePath, type ScmGroup, scmResourceKey } from '../store/resources.ts';
import type { ScmUiState } from '../store/ui-state.ts';

/**
 * The key of a directory includes its group, because the same directory can occur in several
 * groups of one list. `path` leaves the group out and is what `treeExpanded` holds.
 */
export type ChangeRow = { key: string; depth: number; isExpanded?: boolean } & (
  | { kind: 'group'; group: ScmGroup }
  | { kind: 'directory'; path: string; label: string }
  | { kind: 'resource'; resource: ScmResource }
);

export interface RepositoryRow {
  key: string;
  depth: number;
  /** Only for one that has worktrees. */
  isExpanded?: boolean;
  repository: ScmRepository;
  isWorktree: boolean;
}

interface Directory {
  directories: Map<string, Directory>;
  files: ScmResource[];
}

/**
 * Ignores case and accents, so `README` and `readme` count as equal and keep the order they came
 * in.
 */
const collator = new Intl.Collator(undefined, { sensitivity: 'base' });

export function getRepositoryName({ pe_name, label }: ScmRepository): string {
  // `||` rather than `??`, so that an empty name gives way to the label too.
  return pe_name || label;
}

/** By name, each followed by its worktrees unless they are hidden. */
export function groupRepositoriesWithWorktrees(repositories: ScmRepository[], collapsed: string[]): RepositoryRow[] {
  const sorted = repositories.toSorted((a, b) => {
    const [first, second] = [getRepositoryName(a), getRepositoryName(b)];
    // Case is ignored at first; the exact comparison then settles names that differ in case alone.
    return first.toLowerCase().localeCompare(second.toLowerCase()) || first.localeCompare(second);
  });
  // The type admits `undefined` so that a missing `worktree_of` can be looked up; it is never in
  // the set. A worktree whose main repository is not listed thus gets a row of its own at the top
  // level.
  const listed = new Set<string | undefined>(repositories.map(({ repo_id }) => repo_id));
  return sorted
    .filter(({ worktree_of }) => !listed.has(worktree_of))
    .flatMap((repository) => {
      const key = repository.repo_id;
      const worktrees = sorted.filter(({ worktree_of }) => worktree_of === key);
      // A repository with two worktrees gives three rows, or one row with `isExpanded: false` when
      // its id is in `collapsed`. Without worktrees the value is `undefined`, which the list shows
      // as nothing to fold.
      const isExpanded = worktrees.length > 0 ? !collapsed.includes(key) : undefined;
      const shown = isExpanded ? worktrees : [];
      return [
        { key, depth: 0, isExpanded, repository, isWorktree: repository.is_worktree === true },
        ...shown.map((worktree) => ({ key: worktree.repo_id, depth: 1, repository: worktree, isWorktree: true })),
      ];
    });
}

/** The working changes have no heading of their own: the section's serves them. */
export function listChangeRows(groups: ScmGroup[], ui: Pick<ScmUiState, 'viewMode' | 'treeExpanded'>): ChangeRow[] {
  // No set at all means that every directory is open; an empty array is treated like a missing
  // one.
  const expanded = ui.treeExpanded?.length ? new Set(ui.treeExpanded) : undefined;
  return groups.flatMap((group) => [
    ...(group.id === 'staged' || group.id === 'blocked'
      ? [{ kind: 'group' as const, key: group.id, depth: 0, group }]
      : []),
    ...(ui.viewMode === 'tree'
      ? listTreeRows(group, (path) => expanded?.has(path) ?? true)
      : group.resources.map((resource) => toResourceRow(resource, 0))),
  ]);
}

/**
 * Leaves `treeExpanded` out, so all directories are open and appear in the rows. Going through the
 * same code as the display gives the same joined paths, and the set removes those found in several
 * groups.
 */
export function collectScmDirKeys(groups: ScmGroup[]): string[] {
  const rows = listChangeRows(groups, { viewMode: 'tree' });
  return [...new Set(rows.flatMap((row) => (row.kind === 'directory' ? row.path : [])))];
}

function listTreeRows(group: ScmGroup, isExpandedAt: (path: string) => boolean): ChangeRow[] {
  // Lists directories before files, each directory directly followed by its contents. A closed one
  // is not descended into.
  function flatten({ directories, files }: Directory, parentPath: string, depth: number): ChangeRow[] {
    const directoryRows = [...directories]
      .sort(([a], [b]) => collator.compare(a, b))
      .flatMap(([name, first]): ChangeRow[] => {
        // If `src/a/b` holds the only change, the three levels become one row with the path
        // `src/a/b` and the label `src / a / b`. Its files then follow at the next depth, not
        // three levels further in.
        const { segments, directory } = mergeLoneChildren([name], first);
        const path = joinRelativePath(parentPath, segments.join('/'));
        const isExpanded = isExpandedAt(path);
        return [
          { kind: 'directory', key: `${group.id}/${path}`, depth, isExpanded, path, label: segments.join(' / ') },
          ...(isExpanded ? flatten(directory, path, depth + 1) : []),
        ];
      });
    const sorted = files.toSorted((a, b) => collator.compare(getResourceName(a), getResourceName(b)));
    return [...directoryRows, ...sorted.map((resource) => toResourceRow(resource, depth))];
  }
  return flatten(buildScmTree(group.resources), '', 0);
}

function buildScmTree(resources: ScmResource[]): Directory {
  const top: Directory = { directories: new Map(), files: [] };
  for (const resource of resources) {
    let directory = top;
    // Walks the directories only: empty segments are dropped first, then the last one, the file's
    // name. `a//b/c.ts` leads through `a` and `b`, while `c.ts` stays at the top.
    for (const name of getResourcePath(resource).split('/').filter(Boolean).slice(0, -1)) {
      const child = directory.directories.get(name) ?? { directories: new Map(), files: [] };
      directory.directories.set(name, child);
      directory = child;
    }
    directory.files.push(resource);
  }
  return top;
}

function mergeLoneChildren(segments: string[], directory: Directory): { segments: string[]; directory: Directory } {
  // Taking two entries of the map is enough to tell a single subdirectory from several.
  const [only, second] = directory.directories;
  // A directory with files of its own ends the chain, as these need a row to stand under.
  if (!only || second || directory.files.length > 0) return { segments, directory };
  return mergeLoneChildren([...segments, only[0]], only[1]);
}

function toResourceRow(resource: ScmResource, depth: number): ChangeRow {
  return { kind: 'resource', key: scmResourceKey(resource), depth, resource };
}
