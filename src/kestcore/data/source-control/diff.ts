import { toExplorerKey } from '../../../common/explorer-keys.ts';
import type { ScmDiffRequest } from '../../../common/records/source-control.ts';
import { ApiError } from '../../base/errors.ts';
import type { Repository } from './discovery.ts';
import { openGit } from './git.ts';
import { pathsOf, readChanges } from './status.ts';

/** Well below what a socket may have waiting. */
const MAX_PATCH_LENGTH = 8 * 1024 * 1024;

const DIFF = [
  ...['--no-optional-locks', '-c', 'diff.autoRefreshIndex=false', 'diff', '--no-ext-diff', '--no-textconv'],
  ...['--no-color', '--src-prefix=a/', '--dst-prefix=b/', '-M', '--submodule=short', '--ignore-submodules=dirty'],
];

/** The patch of one side of a changed file. The file is looked up among the changes, so no other path is ever read. */
export async function readDiff(repository: Repository, { file, from, to }: ScmDiffRequest) {
  const { changes } = await readChanges(repository);
  const isStagedSide = to === 'staged';
  const isWhole = from === 'committed' && to === 'working';
  const change = changes.find(
    (candidate) =>
      toExplorerKey(candidate.file) === toExplorerKey(file) && (isWhole || candidate.staged === isStagedSide),
  );
  if (!change) return { patch: '' };

  const git = await openGit(repository.root, 'read');
  // Git reads this name as "no file" on every system.
  const patch = change.isUntracked
    ? await git([...DIFF, '--no-index', '--', '/dev/null', asOperand(change.repo_relative_path)], { answers: [1] })
    : await git([
        ...DIFF,
        ...(isStagedSide ? ['--cached'] : []),
        ...(isWhole ? ['HEAD'] : []),
        '--',
        ...pathsOf(change),
      ]);
  if (patch.length > MAX_PATCH_LENGTH) throw new ApiError('PAYLOAD_TOO_LARGE', 'The change is too large to show');
  return /^Binary files .* differ$/m.test(patch) ? { binary: true } : { patch };
}

/** A bare "-" would be standard input. */
function asOperand(path: string): string {
  return path === '-' ? './-' : path;
}
