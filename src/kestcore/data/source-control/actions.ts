/*
 * Stages, unstages or discards the asked files by matching them with a fresh status and feeding
 * their paths to Git. A conflict or a held index lock stops the whole call before anything is
 * touched; after that, a file that Git refuses is noted in `failed` and the others go on. A
 * discard first moves new files to the trash, then checks that the places to restore are free, and
 * only then resets and restores. These stages share `pending`: a change that fails leaves it, so
 * later steps skip it.
 */
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { toExplorerKey } from '../../../common/explorer-keys.ts';
import type { ExplorerFileRef } from '../../../common/records/explorer.ts';
import {
  SCM_ERROR_BLOCKED,
  SCM_ERROR_RETRYABLE,
  type ScmAction,
  type ScmFailedFile,
} from '../../../common/records/source-control.ts';
import { RpcError } from '../../../common/topic-protocol.ts';
import { errorMessage, hasErrorCode } from '../../../common/values.ts';
import { unlessUnreadable } from '../files/failures.ts';
import type { Repository } from './discovery.ts';
import { type Git, GitError, openGit } from './git.ts';
import { type Change, pathsOf, readChanges } from './status.ts';

interface Step {
  command: string[];
  getPaths(change: Change): string[];
}

const STAGE: Step = { command: ['add', '--all'], getPaths: pathsOf };
// Unlike `restore --staged`, this also works before the first commit.
const UNSTAGE: Step = { command: ['reset', '--quiet'], getPaths: pathsOf };
/**
 * Drops a new file's index entry once the file itself is in the trash. For a rename from a to b
 * this resets b, and RESTORE then brings back a.
 */
const FORGET_NEW: Step = {
  command: ['reset', '--quiet'],
  getPaths: (change) => (isNew(change) && !change.isUntracked ? [change.repo_relative_path] : []),
};
const RESTORE: Step = {
  command: ['restore', '--worktree'],
  getPaths: (change) => (change.state === 'created' ? [] : [change.rename_from ?? change.repo_relative_path]),
};

/** Acts on the changes as they are now. A file that fails, or has no such change, does not hold up the others. */
export async function runAction(repository: Repository, action: ScmAction, files: readonly ExplorerFileRef[]) {
  const { root, gitFolder } = repository;
  const asked = new Map(files.map((file) => [toExplorerKey(file), file]));
  const named = (await readChanges(repository)).changes.filter(({ file }) => asked.has(toExplorerKey(file)));
  if (named.some(({ state }) => state === 'conflicted')) {
    throw new RpcError(SCM_ERROR_BLOCKED, 'A conflict must be resolved first');
  }
  // Before anything goes to the trash.
  if (await unlessUnreadable(lstat(join(gitFolder, 'index.lock')))) {
    throw new RpcError(SCM_ERROR_RETRYABLE, 'Another Git command is at work');
  }

  const git = await openGit(root, 'write');
  // A file changed on both sides is listed twice, and just one entry matches here. Discard takes
  // the unstaged one, so RESTORE writes back the index's content and staged edits survive.
  const pending = new Set(named.filter(({ staged }) => staged === (action === 'unstage')));
  for (const { file } of pending) asked.delete(toExplorerKey(file));
  // Whatever is still in `asked` has no change on the needed side, such as a file to stage that is
  // already fully staged.
  const failed: ScmFailedFile[] = [...asked.values()].map((file) => ({ file, message: 'There is no such change' }));
  function fail(change: Change, error: unknown): void {
    pending.delete(change);
    failed.push({ file: change.file, message: errorMessage(error) });
  }

  if (action === 'discard') {
    for (const change of pending) await moveToTrash(root, change).catch((error) => fail(change, error));
    for (const change of pending) await requireFreePlace(root, change).catch((error) => fail(change, error));
  }
  // `pending` is copied anew for each step, so a change that failed to leave the index is not
  // restored.
  for (const step of { stage: [STAGE], unstage: [UNSTAGE], discard: [FORGET_NEW, RESTORE] }[action]) {
    await runStep(git, step, [...pending], fail);
  }
  return { failed };
}

/** All at once; when Git refuses, the halves by themselves, until the files that it refuses are found. */
async function runStep(git: Git, step: Step, changes: Change[], fail: (change: Change, error: unknown) => void) {
  const paths = changes.flatMap(step.getPaths);
  // With no path, these commands would act on everything.
  if (paths.length === 0) return;
  try {
    await git([...step.command, '--pathspec-from-file=-', '--pathspec-file-nul'], { input: paths.join('\0') });
  } catch (error) {
    // Other errors, such as the retryable one for a lock or a timeout, concern the whole command,
    // so splitting would not help.
    if (!(error instanceof GitError)) throw error;
    if (changes.length === 1 && changes[0]) return fail(changes[0], error);
    // Five changes become three and two. Splitting changes, not paths, keeps both names of a
    // rename in one command.
    const middle = Math.ceil(changes.length / 2);
    await runStep(git, step, changes.slice(0, middle), fail);
    await runStep(git, step, changes.slice(middle), fail);
  }
}

async function moveToTrash(root: string, change: Change): Promise<void> {
  if (!isNew(change)) return;
  const { default: trash } = await import('trash');
  await trash(join(root, change.repo_relative_path), { glob: false });
}

/** To bring a file back, Git would delete without a word whatever has taken its place or its folder's. */
async function requireFreePlace(root: string, { state, rename_from, repo_relative_path }: Change): Promise<void> {
  if (state !== 'deleted' && state !== 'renamed') return;
  const path = rename_from ?? repo_relative_path;
  // Only ENOENT counts as free. A file standing where the parent folder was gives ENOTDIR, which
  // counts as taken.
  const isFree = await lstat(join(root, path)).then(
    () => false,
    (error: unknown) => hasErrorCode(error, 'ENOENT'),
  );
  if (!isFree) throw new Error(`Something else stands in the place of ${path}`);
}

function isNew({ state }: Change): boolean {
  return state === 'created' || state === 'renamed';
}
