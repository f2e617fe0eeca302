import { diffKeySets, type ExplorerKey, followKeys, parseExplorerKey } from '../../../common/explorer-keys.ts';
import type { FsDelta, FsDirectorySnapshot } from '../../../common/records/explorer.ts';
import { type FsTopic, fsTopic } from './fs-client.ts';

/** Somebody who follows directories. Notices of all directories reach it, not only of its own. */
export interface DirectoryHolder {
  getWanted(): ReadonlySet<ExplorerKey>;
  /** The answer to its own request. */
  onListed?(snapshots: FsDirectorySnapshot[]): void;
  /** Anything in the directory may have changed. */
  onSnapshot(snapshot: FsDirectorySnapshot): void;
  onDelta(delta: FsDelta): void;
  /** Changes were missed while the socket was down. */
  onReset?(): void;
}

export const directorySubscriptions = createDirectorySubscriptions(fsTopic);

/** The backend keeps one set of directories for a socket, so one is given up only when its last holder lets go. */
export function createDirectorySubscriptions({ getClient, listen }: FsTopic) {
  const held = new Map<DirectoryHolder, Set<ExplorerKey>>();
  let isScheduled = false;

  listen({
    onNotice({ method, params }) {
      if (method === 'fs/snapshot') for (const holder of held.keys()) holder.onSnapshot(params);
      if (method !== 'fs/delta') return;
      for (const [holder, keys] of held) {
        // The backend has ended or renamed the subscriptions inside removed and renamed directories.
        held.set(holder, followKeys(keys, params));
        holder.onDelta(params);
      }
      scheduleReconcile();
    },
    onConnected(isAfterLoss) {
      for (const [holder, keys] of held) {
        keys.clear();
        if (isAfterLoss) holder.onReset?.();
      }
      scheduleReconcile();
    },
  });

  function scheduleReconcile(): void {
    if (isScheduled) return;
    isScheduled = true;
    queueMicrotask(() => {
      isScheduled = false;
      for (const [holder, keys] of held) reconcile(holder, keys);
    });
  }

  function reconcile(holder: DirectoryHolder, current: ReadonlySet<ExplorerKey>): void {
    const wanted = new Set(holder.getWanted());
    const { toAdd, toRemove } = diffKeySets(wanted, current);
    held.set(holder, wanted);
    const unheld = toRemove.filter((key) => ![...held.values()].some((keys) => keys.has(key)));
    if (unheld.length > 0) getClient().notify('fs/unsubscribe', { targets: unheld.map(parseExplorerKey) });
    if (toAdd.length === 0) return;
    getClient()
      .request('fs/subscribe', { targets: toAdd.map(parseExplorerKey) })
      .then(
        ({ snapshots }) => holder.onListed?.(snapshots),
        () => {
          // Asked for again at the next change, or when the socket opens.
          for (const key of toAdd) held.get(holder)?.delete(key);
        },
      );
  }

  return {
    hold(holder: DirectoryHolder) {
      held.set(holder, new Set());
      return {
        /** To be called when the wanted directories may have changed. */
        scheduleReconcile,

        /** Has the held directories of one folder of a project watched and listed anew. Never rejects. */
        async remount(peId: string): Promise<void> {
          const targets = [...(held.get(holder) ?? [])].map(parseExplorerKey).filter(({ pe_id }) => pe_id === peId);
          if (targets.length === 0) return;
          await getClient()
            .request('fs/remount', { targets })
            .then(
              ({ snapshots }) => holder.onListed?.(snapshots),
              // What is held stays as it is.
              () => {},
            );
        },
      };
    },
  };
}
