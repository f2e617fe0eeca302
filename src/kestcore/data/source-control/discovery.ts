import { createHash } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { basename, join, relative, resolve, sep } from 'node:path';
import type { ExplorerFileRef } from '../../../common/records/explorer.ts';
import type { ScmHead, ScmRepository } from '../../../common/records/source-control.ts';
import { isInside } from '../../base/folders.ts';
import { unlessUnreadable } from '../files/failures.ts';
import { walkFolders } from '../files/walk.ts';
import type { StoredFolder } from '../projects/store.ts';
import { GitError, gitIn } from './git.ts';

/** Clones and worktrees often lie in folders that the repository around them ignores. */
export const DISCOVERY_WALK = { maxDepth: 3, entersIgnored: true };
const MAX_SEARCHED_FOLDERS = 5_000;
const USAGE_EXIT_CODE = 129;
const SHORT_COMMIT_LENGTH = 7;

export interface Repository {
  record: ScmRepository;
  root: string;
  gitFolder: string;
  /** The parts of its work tree that belong to the project: all of it, unless it begins above the project's folders. */
  scopes: Scope[];
}

interface Scope {
  path: string;
  /** From the repository's root, with slashes. */
  prefix: string;
  ref: ExplorerFileRef;
}

export function projectIdOf(repoId: string): string {
  return repoId.slice(0, Math.max(repoId.lastIndexOf(':'), 0));
}

/** The repositories in and above a project's folders, and their worktrees as far as these lie in the project. */
export async function findRepositories(projectId: string, folders: readonly StoredFolder[]): Promise<Repository[]> {
  const idOf = (root: string) => `${projectId}:${createHash('sha256').update(root).digest('hex').slice(0, 16)}`;
  const places = new Set(folders.map(({ path }) => path));
  for (const { path } of folders) for (const place of await findCandidates(path)) places.add(place);

  const repositories = new Map<string, Repository>();
  for (const place of places) {
    const found = await inspect(place);
    if (!found || repositories.has(found.root)) continue;
    const { root, gitFolder, isWorktree, worktrees } = found;
    const scopes = folders.flatMap((folder) => scopeOf(root, folder) ?? []);
    if (scopes.length === 0) continue;
    for (const { path } of worktrees) if (folders.some((folder) => isInside(folder.path, path))) places.add(path);

    const record: ScmRepository = {
      repo_id: idOf(root),
      label: basename(root) || root,
      pe_name: folders.find(({ path }) => path === root)?.display_name ?? undefined,
      // Git names the first by its git folder where that lies elsewhere, as a submodule's does.
      head: (isWorktree ? worktrees.find(({ path }) => path === root) : worktrees[0])?.head,
      capabilities: { staging: true },
      ...(isWorktree && { is_worktree: true, worktree_of: worktrees[0] && idOf(worktrees[0].path) }),
    };
    repositories.set(root, { record, root, gitFolder, scopes });
  }
  return [...repositories.values()];
}

export function describeHead(branch: string | undefined, commit = ''): ScmHead {
  return branch ? { name: branch, detached: false } : { name: commit.slice(0, SHORT_COMMIT_LENGTH), detached: true };
}

async function findCandidates(folder: string): Promise<string[]> {
  const candidates: string[] = [];
  let count = 0;
  for await (const { path, entries } of walkFolders(folder, DISCOVERY_WALK)) {
    if (entries.some(({ name }) => name === '.git')) candidates.push(path);
    if (++count === MAX_SEARCHED_FOLDERS) break;
  }
  return candidates;
}

/** Nothing where Git sees no work tree, or refuses to work in it. */
async function inspect(place: string) {
  const git = gitIn(place);
  try {
    const paths = await git(['rev-parse', '--show-toplevel', '--absolute-git-dir', '--git-common-dir']);
    const [root, gitFolder, commonFolder] = await Promise.all(
      paths.split('\n', 3).map((path) => unlessUnreadable(realpath(resolve(place, path)))),
    );
    if (!root || !gitFolder) return undefined;
    // Before 2.36 Git knows no -z here. Its worktrees then stand by themselves.
    const listed = await git(['worktree', 'list', '--porcelain', '-z'], { answers: [USAGE_EXIT_CODE] });
    const worktrees = listed.split('\0\0').filter(Boolean).map(parseWorktree);
    return { root, gitFolder, isWorktree: gitFolder !== commonFolder, worktrees };
  } catch (error) {
    if (!(error instanceof GitError)) throw error;
    if (!error.message.includes('not a git repository')) console.warn(`[scm] ${place} is left out: ${error.message}`);
    return undefined;
  }
}

function parseWorktree(text: string) {
  const field = (label: string) =>
    text
      .split('\0')
      .find((line) => line.startsWith(label))
      ?.slice(label.length);
  return { path: join(field('worktree ') ?? ''), head: describeHead(field('branch refs/heads/'), field('HEAD ')) };
}

function scopeOf(root: string, { pe_id, path }: StoredFolder): Scope | undefined {
  const slashed = (from: string, to: string) => relative(from, to).replaceAll(sep, '/');
  if (isInside(path, root)) return { path: root, prefix: '', ref: { pe_id, relative_path: slashed(path, root) } };
  if (isInside(root, path)) return { path, prefix: slashed(root, path), ref: { pe_id, relative_path: '' } };
  return undefined;
}
