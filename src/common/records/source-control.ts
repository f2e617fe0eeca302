import type { ExplorerFileRef } from './explorer.ts';

/** The action failed for a passing reason. */
export const SCM_ERROR_RETRYABLE = -32051;
/** The repository, or a machine without Git, cannot do it. */
export const SCM_ERROR_UNSUPPORTED = -32052;
/** A conflict stands in the way; nothing was changed. */
export const SCM_ERROR_BLOCKED = -32053;

export type ScmAction = 'stage' | 'unstage' | 'discard';

export interface ScmHead {
  name: string;
  detached: boolean;
}

export interface ScmRepository {
  repo_id: string;
  label: string;
  /** The name of the project's folder that is this repository; shown in place of `label`. */
  pe_name?: string;
  head?: ScmHead;
  capabilities: { staging: boolean };
  /** "refreshing" while a status takes its time. */
  state?: string;
  worktree_of?: string;
  is_worktree?: boolean;
}

/** One side of a changed file: with staged and unstaged edits a file is two of these. */
export interface ScmResource {
  file: ExplorerFileRef;
  repo_relative_path?: string;
  /** "created", "modified", "deleted", "renamed" or "conflicted". */
  state: string;
  /** Absent for a file that cannot be staged. */
  staged?: boolean;
  rename_from?: string;
}

export interface ScmStatus {
  repository: { repo_id: string };
  /** Grows with every status, over answers and notices alike. */
  seq: number;
  head?: ScmHead;
  resources: ScmResource[];
  /** Git cannot update its index, and so has to read more files. */
  degraded?: boolean;
  truncated?: boolean;
}

export interface ScmDiffRange {
  from: 'committed' | 'staged';
  to: 'staged' | 'working';
}

export interface ScmDiffRequest extends ScmDiffRange {
  repository: string;
  file: ExplorerFileRef;
}

export interface ScmFailedFile {
  file: ExplorerFileRef;
  message?: string;
}

export interface ScmRepositoriesChange {
  project_id: string;
  added?: ScmRepository[];
  changed?: ScmRepository[];
  removed?: string[];
}

type Act = (params: { repository: string; files: ExplorerFileRef[] }) => { failed?: ScmFailedFile[] };

/** The realtime topic "scm". */
export interface ScmMonitorProtocol {
  calls: {
    'scm/listRepositories': (params: { project_id: string }) => { repositories: ScmRepository[] };
    'scm/subscribe': (params: { repositories: string[] }) => { statuses: ScmStatus[] };
    'scm/unsubscribe': (params: { repositories: string[] }) => void;
    'scm/status': (params: { repository: string }) => ScmStatus;
    'scm/diff': (params: ScmDiffRequest) => { patch?: string; binary?: boolean };
    'scm/stage': Act;
    'scm/unstage': Act;
    'scm/discard': Act;
  };
  notices: {
    'scm/statusChanged': ScmStatus;
    'scm/repositoriesChanged': ScmRepositoriesChange;
  };
}
