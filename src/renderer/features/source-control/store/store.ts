/*
 * Keeps the repositories of the current project and their statuses in step with the backend.
 * Listings and change notifications both pass through `applyScmRepositoriesChanged`, which updates
 * the view and then subscribes what is new; statuses from answers and notifications all pass
 * through `applyScmStatus`, which drops outdated ones. Since requests can outlive a change of
 * project, late answers are checked against the view before they are used.
 */
import type {
  ScmDiffRequest,
  ScmMonitorProtocol,
  ScmRepositoriesChange,
  ScmRepository,
  ScmStatus,
} from '../../../../common/records/source-control.ts';
import { createStore } from '../../../base/react/store.ts';
import { MonitorRpcClient, type MonitorTransport } from '../../../state/monitor/rpc-client.ts';
import { awaitOutcome, type ScmActionOutcome, type ScmActionRequest } from './outcome.ts';

interface ScmStoreView {
  projectId: string | null;
  /**
   * Once 'ready', it stays so until the project changes; a failed refresh does not turn it to
   * 'error'.
   */
  loadState: 'idle' | 'loading' | 'ready' | 'error';
  error?: unknown;
  repositories: ScmRepository[];
  /**
   * Keyed by `repo_id`; a repository whose first status has not come has no entry.
   */
  statuses: Record<string, ScmStatus>;
  selectedRepoId: string | null;
  selectedResource: string | null;
  actionBusy: boolean;
  /**
   * Also the mark by which a finished action sees whether it is still the latest.
   */
  lastAction?: ScmActionRequest;
  /** The outcome of the last action, until it is dismissed. */
  outcome?: ScmActionOutcome;
}

const IDLE: ScmStoreView = {
  projectId: null,
  loadState: 'idle',
  repositories: [],
  statuses: {},
  selectedRepoId: null,
  selectedResource: null,
  actionBusy: false,
};

/** The repositories of one project at a time, with the newest status of each. Failed refreshes leave what it has. */
export function createScmStore(transport: MonitorTransport) {
  const view = createStore(IDLE);
  const change = (fields: Partial<ScmStoreView>) => view.update((current) => ({ ...current, ...fields }));
  /** The subscribed repositories, each with the highest `seq` taken. */
  const subscribed = new Map<string, number>();

  const client = new MonitorRpcClient<ScmMonitorProtocol>(
    transport,
    ({ method, params }) => {
      if (method === 'scm/statusChanged') applyScmStatus(params);
      else if (method === 'scm/repositoriesChanged') applyScmRepositoriesChanged(params);
    },
    () => {
      // Has to come before the next call, which skips whatever is in the map. It also forgets the
      // old sequence numbers, which need not continue on a new connection.
      subscribed.clear();
      subscribeScmRepositories();
      // Also ends a "refreshing" whose end was lost, and has the backend look out for new repositories again.
      void refreshScmRepositories();
    },
  );

  function applyScmStatus(status: ScmStatus): void {
    const { seq, head } = status;
    const id = status.repository.repo_id;
    // An unsubscribed repository counts as having Infinity, so its late statuses are dropped; a
    // fresh subscription has -Infinity, so its first is taken. After that only a higher number
    // passes: of 7, 5, 8 the 5 is dropped, and so would a second 7 be.
    if (seq <= (subscribed.get(id) ?? Number.POSITIVE_INFINITY)) return;
    subscribed.set(id, seq);
    const { statuses, repositories } = view.get();
    // The repository list carries a head of its own, which has to follow the status. A status
    // without a head leaves the known one.
    change({
      statuses: { ...statuses, [id]: status },
      repositories: head ? withHead(repositories, status) : repositories,
    });
  }

  function applyScmRepositoriesChanged({ project_id, added = [], changed = [], removed = [] }: ScmRepositoriesChange) {
    const { projectId, repositories, statuses, selectedRepoId } = view.get();
    if (project_id !== projectId) return;
    const byId = new Map(repositories.map((repository) => [repository.repo_id, repository]));
    // A change to an unknown repository is ignored. Added ones come last and so win over a changed
    // entry with the same id. Setting a known id keeps its place in the map, so the list does not
    // jump.
    for (const repository of [...changed.filter(({ repo_id }) => byId.has(repo_id)), ...added]) {
      byId.set(repository.repo_id, repository);
    }
    // Runs after the additions, so that an id named in both ends up removed.
    for (const id of removed) {
      byId.delete(id);
      subscribed.delete(id);
    }
    const repos = removed.filter((id) => [...added, ...changed].some(({ repo_id }) => repo_id === id));
    if (repos.length > 0) {
      console.warn('[scm] repositoriesChanged names these repos as both removed and added/changed; removal wins', {
        repos,
      });
    }
    // Statuses and selection must not point at repositories that are gone. The selected file goes
    // with its repository.
    change({
      repositories: [...byId.values()],
      statuses: Object.fromEntries(Object.entries(statuses).filter(([id]) => byId.has(id))),
      ...(selectedRepoId && !byId.has(selectedRepoId) && { selectedRepoId: null, selectedResource: null }),
    });
    // Reads the repositories from the view, so it must follow the change above.
    subscribeScmRepositories();
  }

  function subscribeScmRepositories(): void {
    const repositories = view.get().repositories.flatMap(({ repo_id }) => (subscribed.has(repo_id) ? [] : repo_id));
    if (repositories.length === 0) return;
    // Marked before the answer comes, so that another call meanwhile does not subscribe them again
    // and a status pushed in between is taken.
    for (const id of repositories) subscribed.set(id, Number.NEGATIVE_INFINITY);
    client
      .request('scm/subscribe', { repositories })
      .then(({ statuses }) => statuses.forEach(applyScmStatus), keepWhatIsHeld);
  }

  function setScmProject(projectId: string | null): void {
    if (projectId === view.get().projectId) return;
    // The ids are read from the map, so this comes before it is cleared.
    if (subscribed.size > 0) client.notify('scm/unsubscribe', { repositories: [...subscribed.keys()] });
    subscribed.clear();
    // Replaces the view as a whole, which also removes the error, last action and outcome of the
    // former project.
    view.set({ ...IDLE, projectId, loadState: projectId ? 'loading' : 'idle' });
    void refreshScmRepositories();
  }

  /** Lists the repositories anew, also after a first listing that failed. */
  async function refreshScmRepositories(): Promise<void> {
    const { projectId } = view.get();
    if (!projectId) return;
    try {
      const { repositories } = await client.request('scm/listRepositories', { project_id: projectId });
      // The project may have changed during the wait; its own listing is then under way.
      if (projectId !== view.get().projectId) return;
      const listed = new Set(repositories.map(({ repo_id }) => repo_id));
      // The listing is recast as a change: with 'a' and 'b' known and 'b' and 'c' listed, 'a' is
      // removed, 'b' replaced and 'c' added.
      const removed = view.get().repositories.flatMap(({ repo_id }) => (listed.has(repo_id) ? [] : repo_id));
      applyScmRepositoriesChanged({ project_id: projectId, added: repositories, removed });
      // Comes after the repositories are in, so the view is not 'ready' with an empty list while
      // there are some.
      change({ loadState: 'ready', error: undefined });
    } catch (error) {
      if (projectId === view.get().projectId && view.get().loadState !== 'ready') change({ loadState: 'error', error });
    }
  }

  async function refreshScmStatuses(): Promise<void> {
    // Each request handles its own failure, so one repository without an answer does not hold back
    // the others.
    const refresh = (repository: string) =>
      client.request('scm/status', { repository }).then(applyScmStatus, keepWhatIsHeld);
    await Promise.all([...subscribed.keys()].map(refresh));
  }

  async function runScmAction(request: ScmActionRequest): Promise<void> {
    // The request object itself is the mark. If a newer action or another project has replaced it
    // when the answer comes, the outcome is dropped and `actionBusy` is left to the newer one.
    change({ lastAction: request, actionBusy: true, outcome: undefined });
    const params = { repository: request.repoId, files: request.resources.map(({ file }) => file) };
    const outcome = await awaitOutcome(request, client.request(`scm/${request.action}`, params));
    // Another project may be shown by now.
    if (view.get().lastAction === request) change({ actionBusy: false, outcome });
  }

  return {
    view,
    setScmProject,
    refreshScmRepositories,
    refreshScmStatuses,
    runScmAction,
    getScmDiff: (request: ScmDiffRequest) => client.request('scm/diff', request),
    clearReport: () => change({ outcome: undefined }),
    selectResource: (key: string) => change({ selectedResource: key }),
    selectRepository(id: string): void {
      // Choosing the same repository again keeps the selected file.
      if (id !== view.get().selectedRepoId) change({ selectedRepoId: id, selectedResource: null });
    },
  };
}

/**
 * Copies the list and the matching entry instead of changing them, as they belong to the current
 * view.
 */
function withHead(repositories: ScmRepository[], { repository, head }: ScmStatus): ScmRepository[] {
  return repositories.map((known) => (known.repo_id === repository.repo_id ? { ...known, head } : known));
}

function keepWhatIsHeld(error: unknown): void {
  console.debug('[scm] No new status:', error);
}
