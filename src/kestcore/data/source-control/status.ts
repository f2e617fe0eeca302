import { access, constants, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { childRef, joinRelativePath } from '../../../common/records/explorer.ts';
import type { ScmResource } from '../../../common/records/source-control.ts';
import { unlessUnreadable } from '../files/failures.ts';
import { describeHead, type Repository } from './discovery.ts';
import { openGit } from './git.ts';

/** A command at work holds the lock for less. */
const STALE_LOCK_MS = 10_000;
const STATES: Record<string, string> = { A: 'created', C: 'created', D: 'deleted', R: 'renamed' };
/** How many fields stand before the path, for each kind of line. */
const FIELD_COUNTS: Record<string, number> = { 1: 8, 2: 9, u: 10, '?': 1 };

export interface Change extends ScmResource {
  repo_relative_path: string;
  /** The index knows nothing of it. A file that was only announced to the index is "created" too, but tracked. */
  isUntracked?: true;
}

/**
 * The changes inside the project's folders. Only with `mayRefreshIndex` does Git write down what it has learnt: that
 * takes a lock, on which a command of the agent could fail.
 */
export async function readChanges({ root, scopes }: Repository, { mayRefreshIndex = false } = {}) {
  const git = await openGit(root, 'read');
  const output = await git([
    ...(mayRefreshIndex ? [] : ['--no-optional-locks']),
    // A look into submodules would run Git under their configuration. They are listed as repositories of their own.
    ...['status', '--porcelain=v2', '-z', '--branch', '--no-ahead-behind', '-uall', '--ignore-submodules=dirty', '--'],
    ...scopes.flatMap(({ prefix }) => prefix || []),
  ]);

  const changes: Change[] = [];
  const headers = new Map<string | undefined, string | undefined>();
  const lines = output.split('\0').values();
  for (const line of lines) {
    const fields = line.split(' ');
    const [kind = '', letters = ''] = fields;
    if (kind === '#') headers.set(fields[1], fields[2]);
    const count = FIELD_COUNTS[kind];
    if (!count) continue;
    const path = fields.slice(count).join(' ');
    const origin = kind === '2' ? lines.next().value : undefined;
    const scope = scopes.find(({ prefix }) => path.startsWith(joinRelativePath(prefix, '')));
    // Only another repository is listed as a folder.
    if (!scope || path.endsWith('/')) continue;

    const file = childRef(scope.ref, path.slice(joinRelativePath(scope.prefix, '').length));
    const place = { file, repo_relative_path: path };
    if (kind === '?') changes.push({ ...place, state: 'created', staged: false, isUntracked: true });
    else if (kind === 'u') changes.push({ ...place, state: 'conflicted' });
    else changes.push(...listSides(letters, origin).map((side) => ({ ...place, ...side })));
  }
  const branch = headers.get('branch.head');
  return { changes, head: describeHead(branch === '(detached)' ? undefined : branch, headers.get('branch.oid')) };
}

export async function isIndexStuck({ gitFolder }: Repository): Promise<boolean> {
  const [isWritable, lock] = await Promise.all([
    unlessUnreadable(access(gitFolder, constants.W_OK).then(() => true)),
    unlessUnreadable(stat(join(gitFolder, 'index.lock'))),
  ]);
  return !isWritable || (lock !== undefined && Date.now() - lock.mtimeMs > STALE_LOCK_MS);
}

/** Both halves of a rename. */
export function pathsOf({ repo_relative_path, rename_from }: Change): string[] {
  return rename_from === undefined ? [repo_relative_path] : [repo_relative_path, rename_from];
}

/** The first letter is the index against the last commit, the second the work tree against the index. */
function listSides(letters: string, origin: string | undefined) {
  return [...letters].flatMap((letter, side) =>
    letter === '.'
      ? []
      : { state: STATES[letter] ?? 'modified', staged: side === 0, ...(letter === 'R' && { rename_from: origin }) },
  );
}
