/*
 * Keeps one socket informed of a project's Git repositories, with one monitor for each. A change
 * of the project's folders, or of a `.git` entry in them, leads through a coalescing delay to a
 * look, which compares a fresh search with `monitors` and reports the difference. Looks are queued
 * because they share `monitors` and `watchedFolders`. The first one fills the map without a
 * notice. Monitors made here do not watch yet; one that already does is restarted when its folders
 * change.
 */
import { isDeepStrictEqual } from 'node:util';
import type { ScmMonitorProtocol, ScmRepositoriesChange } from '../../../common/records/source-control.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import type { TopicPeer } from '../../base/realtime/topic.ts';
import { watchTree } from '../files/watch-tree.ts';
import type { ProjectService } from '../projects/service.ts';
import { DISCOVERY_WALK, findRepositories, type Repository } from './discovery.ts';
import { coalesce, createRepositoryMonitor, type RepositoryMonitor } from './monitor.ts';

/** Long enough for `git init` to have made a repository of the folder that it began with. */
const SETTLE_MS = 400;

export type Projects = Pick<ProjectService, 'listFolders' | 'onFoldersChanged'>;
export type FollowedProject = ReturnType<typeof followProject>;

/** Keeps one socket told of the repositories of a project, until the peer's signal is aborted. */
export function followProject(id: string, projects: Projects, { notify, signal }: TopicPeer<ScmMonitorProtocol>) {
  const monitors = new Map<string, RepositoryMonitor>();
  const watchedFolders = new Map<string, AbortController>();
  const enqueue = createSerialQueue();
  let hasLooked = false;

  const lookSoon = coalesce(
    () => look().catch((error) => console.warn('[scm] The repositories could not be listed:', error)),
    SETTLE_MS,
    signal,
  );
  const stopListening = projects.onFoldersChanged((projectId) => projectId === id && lookSoon());
  signal.addEventListener('abort', () => {
    stopListening();
    for (const monitor of monitors.values()) monitor.unwatch();
  });

  function tell(change: Omit<ScmRepositoriesChange, 'project_id'>): void {
    notify({ method: 'scm/repositoriesChanged', params: { project_id: id, ...change } });
  }

  function createMonitor(repository: Repository): RepositoryMonitor {
    return createRepositoryMonitor(repository, {
      onStatus: (params) => notify({ method: 'scm/statusChanged', params }),
      // Until a status has been read there is no newer head, so the found one serves. `renew`
      // updates this same `repository` object, so the record read here is the current one.
      onRefreshing: (isOn, head = repository.record.head) =>
        tell({ changed: [{ ...repository.record, head, state: isOn ? 'refreshing' : undefined }] }),
    });
  }

  async function watchFolders(paths: string[]): Promise<void> {
    for (const [path, watching] of watchedFolders) {
      if (!paths.includes(path) && watchedFolders.delete(path)) watching.abort();
    }
    // Without names, anything may have changed, so that also calls for a look.
    const onChange = (names: ReadonlySet<string> | undefined) => (!names || names.has('.git')) && lookSoon();
    for (const path of paths.filter((candidate) => !watchedFolders.has(candidate))) {
      const watching = new AbortController();
      watchedFolders.set(path, watching);
      // Ends when the socket's signal is aborted or when this folder leaves the project, whichever
      // comes first.
      await watchTree(path, onChange, AbortSignal.any([signal, watching.signal]), DISCOVERY_WALK);
    }
  }

  /** The monitor goes on with what was found; with other folders it has other things to watch and to list. */
  async function renew(monitor: RepositoryMonitor, found: Repository): Promise<void> {
    // The record is left out: a new head or label needs no new watchers, but another root, git
    // folder or scope does.
    const isReshaped = !isDeepStrictEqual({ ...monitor.repository, record: null }, { ...found, record: null });
    // Written into the existing object, since the monitor's functions hold on to it and would go
    // on reading the old scopes if it were replaced.
    Object.assign(monitor.repository, found);
    if (!isReshaped || !monitor.isWatching()) return;
    // Must come before `watch`, which returns at once while the monitor is still watching.
    monitor.unwatch();
    await monitor.watch();
    await monitor.announce();
  }

  function look(): Promise<void> {
    return enqueue(async () => {
      const folders = projects.listFolders(id);
      // Watching starts before the search, so a repository that appears meanwhile leads to another
      // look.
      await watchFolders(folders.map(({ path }) => path));
      const found = new Map((await findRepositories(id, folders)).map((one) => [one.record.repo_id, one]));
      const change: Required<Omit<ScmRepositoriesChange, 'project_id'>> = { added: [], changed: [], removed: [] };

      for (const [repoId, monitor] of monitors) {
        if (found.has(repoId)) continue;
        monitor.unwatch();
        monitors.delete(repoId);
        change.removed.push(repoId);
      }
      for (const [repoId, repository] of found) {
        const known = monitors.get(repoId);
        if (!known) change.added.push(repository.record);
        else if (!isDeepStrictEqual(known.repository.record, repository.record)) change.changed.push(repository.record);
        // Only after the comparison above, because `renew` overwrites the known record and no
        // difference would be left to report.
        if (known) await renew(known, repository);
        else monitors.set(repoId, createMonitor(repository));
      }
      if (hasLooked && Object.values(change).some((list) => list.length > 0)) tell(change);
      // Set only when a look has succeeded, so after a failed one `findMonitor` tries again.
      hasLooked = true;
    });
  }

  return {
    id,
    signal,
    monitors,
    look,
    async findMonitor(repoId: string): Promise<RepositoryMonitor | undefined> {
      // A window that has reconnected names repositories without listing them first.
      if (!hasLooked) await look();
      return monitors.get(repoId);
    },
  };
}
