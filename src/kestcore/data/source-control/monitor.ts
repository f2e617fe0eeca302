import { join } from 'node:path';
import type { ScmHead, ScmStatus } from '../../../common/records/source-control.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { watchFolder } from '../files/watch.ts';
import { watchTree } from '../files/watch-tree.ts';
import type { Repository } from './discovery.ts';
import { isIndexStuck, readChanges } from './status.ts';

const MAX_RESOURCES = 5_000;
const SETTLE_MS = 100;
/** A status that is quicker is not worth a spinner. */
const SLOW_STATUS_MS = 600;

let lastSeq = 0;

interface MonitorListener {
  onStatus(status: ScmStatus): void;
  /** The head is that of the last status, which is newer than what the repository was found with. */
  onRefreshing(isRefreshing: boolean, head: ScmHead | undefined): void;
}

export type RepositoryMonitor = ReturnType<typeof createRepositoryMonitor>;

/** One repository for one socket. Its statuses and actions run one at a time, so a higher `seq` is a later look. */
export function createRepositoryMonitor(repository: Repository, listener: MonitorListener) {
  const enqueue = createSerialQueue();
  let watching: AbortController | undefined;
  let lastTold: string | undefined;
  let lastHead: ScmHead | undefined;

  /** `isNews` unless the socket has been given the very same. */
  function readStatus(mayRefreshIndex = false) {
    return enqueue(async () => {
      let isSlow = false;
      const timer = setTimeout(() => {
        isSlow = true;
        listener.onRefreshing(true, lastHead);
      }, SLOW_STATUS_MS);
      try {
        const [{ changes, head }, degraded] = await Promise.all([
          readChanges(repository, { mayRefreshIndex }),
          isIndexStuck(repository),
        ]);
        lastHead = head;
        const resources = changes.slice(0, MAX_RESOURCES).map(({ isUntracked: _, ...resource }) => resource);
        const content = { head, resources, degraded, truncated: changes.length > MAX_RESOURCES };
        const before = lastTold;
        lastTold = JSON.stringify(content);
        const status: ScmStatus = { repository: { repo_id: repository.record.repo_id }, seq: ++lastSeq, ...content };
        return { status, isNews: lastTold !== before };
      } finally {
        clearTimeout(timer);
        if (isSlow) listener.onRefreshing(false, lastHead);
      }
    });
  }

  async function announce({ always = false } = {}): Promise<void> {
    try {
      const { status, isNews } = await readStatus();
      if (isNews || always) listener.onStatus(status);
    } catch (error) {
      console.warn(`[scm] The status of ${repository.root} could not be read:`, error);
    }
  }

  async function watch(): Promise<void> {
    if (watching) return;
    watching = new AbortController();
    const { signal } = watching;
    const onChange = coalesce(announce, SETTLE_MS, signal);
    // The index and HEAD lie in the first; a branch that moves leaves a line in the second.
    for (const folder of [repository.gitFolder, join(repository.gitFolder, 'logs')]) {
      signal.addEventListener('abort', watchFolder(folder, onChange));
    }
    await Promise.all(repository.scopes.map(({ path }) => watchTree(path, onChange, signal)));
  }

  return {
    repository,
    enqueue,
    announce,
    watch,
    isWatching: () => watching !== undefined,
    getStatus: async (mayRefreshIndex?: boolean) => (await readStatus(mayRefreshIndex)).status,
    unwatch(): void {
      watching?.abort();
      watching = undefined;
    },
  };
}

/** Answers a function that has `work` done soon: once for a burst of calls, and once more for those during the work. */
export function coalesce(work: () => Promise<void>, delayMs: number, signal: AbortSignal): () => void {
  let isBusy = false;
  let isWanted = false;

  async function run(): Promise<void> {
    isWanted = false;
    if (!signal.aborted) await work();
    isBusy = false;
    if (isWanted) request();
  }

  function request(): void {
    isWanted = true;
    if (isBusy) return;
    isBusy = true;
    setTimeout(() => void run(), delayMs).unref();
  }
  return request;
}
