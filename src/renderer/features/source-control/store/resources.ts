/*
 * Pure rules about changed files: which state allows an action, how a row is identified, which
 * group it belongs to and which two versions its diff compares. Much of it hangs on `staged`,
 * which has three values: true, false, and undefined for a resource on neither side.
 */
import { toExplorerKey } from '../../../../common/explorer-keys.ts';
import type { ScmDiffRange, ScmResource } from '../../../../common/records/source-control.ts';

export interface ScmGroup {
  id: 'staged' | 'unstaged' | 'blocked' | 'changes';
  resources: ScmResource[];
}

/** "opaque" is a state that this window does not know, and only shows. */
export function classifyScmState(state: string): 'regular' | 'renamed' | 'conflicted' | 'opaque' {
  if (state === 'renamed' || state === 'conflicted') return state;
  return ['created', 'modified', 'deleted'].includes(state) ? 'regular' : 'opaque';
}

export function isActionableResource({ state }: ScmResource): boolean {
  // Conflicted and opaque resources are listed but take no action.
  return ['regular', 'renamed'].includes(classifyScmState(state));
}

export function isUntrackedResource({ state, staged }: ScmResource): boolean {
  // An undefined `staged` counts as not staged, so a created file is untracked also where there is
  // no staging.
  return state === 'created' && !staged;
}

export function scmResourceKey({ file, staged }: ScmResource): string {
  // The side is part of the key because one file can be listed both staged and unstaged. A path
  // cannot contain the NUL character, so the suffix cannot be mistaken for part of a name.
  return `${toExplorerKey(file)}\0${staged === undefined ? 'n' : staged ? 's' : 'u'}`;
}

export function getResourcePath(resource: ScmResource): string {
  // The path within the repository is preferred; without one, the path within the project's folder
  // serves.
  return resource.repo_relative_path ?? resource.file.relative_path;
}

export function getResourceName(resource: ScmResource): string {
  return getResourcePath(resource).split('/').at(-1) ?? '';
}

/** The groups that are not empty. */
export function groupScmResources(resources: ScmResource[], staging: boolean): ScmGroup[] {
  // Strict equality keeps undefined apart from false, so resources without a side land in
  // 'blocked' and not in 'unstaged'.
  const where = (side: boolean | undefined) => resources.filter(({ staged }) => staged === side);
  const groups: ScmGroup[] = staging
    ? [
        { id: 'staged', resources: where(true) },
        { id: 'unstaged', resources: where(false) },
        { id: 'blocked', resources: where(undefined) },
      ]
    : [{ id: 'changes', resources }];
  return groups.filter((group) => group.resources.length > 0);
}

export function scmDiffRange({ staged }: ScmResource, staging: boolean): ScmDiffRange {
  // A file with both staged and unstaged changes gets two diffs that meet at the staged version:
  // committed to staged, then staged to working. Without sides, one diff spans the whole way.
  if (!staging || staged === undefined) return { from: 'committed', to: 'working' };
  return staged ? { from: 'committed', to: 'staged' } : { from: 'staged', to: 'working' };
}
