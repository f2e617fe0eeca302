import { type ExplorerKey, followKey, parseExplorerKey, toExplorerKey } from '../../../common/explorer-keys.ts';
import type {
  ExplorerFileRef,
  FsDelta,
  FsDeltaChange,
  FsDirectorySnapshot,
  FsMonitorProtocol,
} from '../../../common/records/explorer.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { ApiError } from '../../base/errors.ts';
import type { TopicPeer } from '../../base/realtime/topic.ts';
import { explainFileFailure } from '../files/failures.ts';
import { watchFolder } from '../files/watch.ts';
import { compareListings, type Listing, readListing } from './listing.ts';
import type { Places } from './places.ts';

const MAX_REMEMBERED_DEPARTURES = 1_000;

interface Subscription {
  target: ExplorerFileRef;
  /** What the window has been told. Absent until the directory exists. */
  listing?: Listing;
  /** Names that went away. A file that comes back under one was saved in two steps. */
  departed: Set<string>;
  stop(): void;
}

/** The directories that one socket follows. */
export function createSubscriptions(places: Places, peer: TopicPeer<FsMonitorProtocol>) {
  const subscriptions = new Map<ExplorerKey, Subscription>();
  // One job at a time, so that a directory's first delta follows the answer that lists it.
  const enqueue = createSerialQueue();
  peer.signal.addEventListener('abort', () => [...subscriptions.keys()].forEach(end));

  async function begin(target: ExplorerFileRef): Promise<Subscription | undefined> {
    const key = toExplorerKey(target);
    const folder = await unlessRefused(places.locateFolder(target));
    const previous = subscriptions.get(key);
    if (!folder || peer.signal.aborted) return undefined;
    const stop = watchFolder(folder, (names) => schedule(() => (names ? tell(added, names) : tellAll(added))));
    const added: Subscription = { target, listing: previous?.listing, departed: new Set(), stop };
    previous?.stop();
    subscriptions.set(key, added);
    return added;
  }

  function end(key: ExplorerKey): void {
    subscriptions.get(key)?.stop();
    subscriptions.delete(key);
  }

  function schedule(job: () => Promise<void>): void {
    enqueue(job).catch((error: unknown) => console.error('[explorer] A change could not be reported:', error));
  }

  /** Located anew each time: a link may have taken the directory's place. */
  async function read(subscription: Subscription, names?: Iterable<string>): Promise<Listing | undefined> {
    const { target } = subscription;
    if (subscriptions.get(toExplorerKey(target)) !== subscription) return undefined;
    const folder = await unlessRefused(places.locateFolder(target));
    if (!folder) return undefined;
    return readListing(await places.locateFolder({ ...target, relative_path: '' }), folder, names);
  }

  async function takeSnapshot(subscription: Subscription): Promise<FsDirectorySnapshot | undefined> {
    const listing = await read(subscription);
    if (!listing) return undefined;
    subscription.listing = listing;
    return { target: subscription.target, entries: [...listing.values()].map(({ entry }) => entry) };
  }

  async function tellAll(subscription: Subscription): Promise<void> {
    const params = await takeSnapshot(subscription);
    if (params) peer.notify({ method: 'fs/snapshot', params });
  }

  /** Compares the entries with these names, or all, with what the window knows. */
  async function tell(subscription: Subscription, only?: ReadonlySet<string>): Promise<void> {
    const { listing, departed, target } = subscription;
    if (!listing) return tellAll(subscription);
    const found = await read(subscription, only);
    if (!found) return;
    const names = only ?? new Set([...listing.keys(), ...found.keys()]);
    const changes = compareListings(listing, found, names).flatMap((change) => noteReturns(change, departed));
    for (const name of names) listing.delete(name);
    for (const [name, item] of found) listing.set(name, item);
    if (changes.length === 0) return;
    peer.notify({ method: 'fs/delta', params: { target, changes } });
    await followDelta({ target, changes });
  }

  /** Subscriptions inside a removed directory end; those inside a renamed one go on under its new name. */
  async function followDelta(delta: FsDelta): Promise<void> {
    for (const [key, { listing }] of [...subscriptions]) {
      const newKey = followKey(key, delta);
      if (newKey === key) continue;
      end(key);
      const moved = newKey === undefined ? undefined : await begin(parseExplorerKey(newKey));
      if (!moved) continue;
      moved.listing = listing;
      schedule(() => tell(moved));
    }
  }

  return {
    /** Watches anew and lists afresh. What cannot be listed is left out, and a missing directory is waited for. */
    subscribe: (targets: readonly ExplorerFileRef[]) =>
      enqueue(async () => {
        const snapshots: FsDirectorySnapshot[] = [];
        for (const target of targets) {
          const subscription = await begin(target);
          // Another user of the socket may hold this directory, and must not miss what was about to be reported.
          if (subscription?.listing) await tell(subscription);
          const snapshot = subscription && (await takeSnapshot(subscription));
          if (snapshot) snapshots.push(snapshot);
        }
        return { snapshots };
      }),

    unsubscribe: (targets: readonly ExplorerFileRef[]) => enqueue(async () => targets.map(toExplorerKey).forEach(end)),
  };
}

function noteReturns(change: FsDeltaChange, departed: Set<string>): FsDeltaChange[] {
  if (departed.size > MAX_REMEMBERED_DEPARTURES) departed.clear();
  if (change.op === 'modified') return [change];
  if (change.op !== 'added') departed.add(change.op === 'removed' ? change.name : change.from);
  if (change.op === 'removed' || (change.op === 'added' && change.kind === 'dir')) return [change];
  const name = change.op === 'added' ? change.name : change.to;
  return departed.delete(name) ? [change, { op: 'modified', name }] : [change];
}

function unlessRefused(locating: Promise<string>): Promise<string | undefined> {
  return locating.catch((error: unknown) =>
    explainFileFailure(error) instanceof ApiError ? undefined : Promise.reject(error),
  );
}
