/*
 * Keeps the state of the explorer tree: which directories are expanded, their listings and the
 * selected key. These live in plain variables; each change ends in publish, which builds the tree
 * and hands views a snapshot. Expanding directories asks the subscriptions to reconcile, and their
 * listings and deltas come back through the callbacks given to hold. Expansion and selection are
 * also stored per project and read back when the project or its set of folders changes.
 */
import {
  type ExplorerKey,
  filterReachableKeys,
  followKey,
  followKeys,
  listKeysDownTo,
  makeExplorerKey,
  parseExplorerKey,
  toExplorerKey,
} from '../../../../common/explorer-keys.ts';
import { type ExplorerFileRef, type FsDirectorySnapshot, parentRef } from '../../../../common/records/explorer.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';
import { onSignOut } from '../../../base/auth/session.ts';
import { readStored, writeStored } from '../../../base/platform/local-storage.ts';
import { createStore } from '../../../base/react/store.ts';
import { directorySubscriptions } from '../../../state/explorer/directories.ts';
import type { ExplorerRoot } from '../../../state/projects/project-record.ts';
import { applyFsDelta, buildExplorerTree, type DirectoryEntries, type ExplorerTreeNode } from './model.ts';

const STORAGE_PREFIX = 'explorer-ui:';

interface ExplorerTreeSnapshot {
  projectId: string | null;
  treeData: ExplorerTreeNode[];
  selected: ExplorerKey | null;
  expanded: ExplorerKey[];
}

/**
 * One instance serves the whole app, so the tree's state survives the unmounting of its view.
 */
export const explorerStore = createExplorerStore(directorySubscriptions);
// Signing out empties the tree, after the open project's state has been stored.
onSignOut(() => explorerStore.setExplorerProject(null, []));

/** Holds the listings of the directories that can be seen, follows exactly those, and outlives its view. */
export function createExplorerStore(subscriptions: typeof directorySubscriptions) {
  const snapshot = createStore<ExplorerTreeSnapshot>({ projectId: null, treeData: [], selected: null, expanded: [] });
  let projectId: string | null = null;
  let roots: readonly ExplorerRoot[] = [];
  let entries: DirectoryEntries = new Map();
  let expanded = new Set<ExplorerKey>();
  let selected: ExplorerKey | null = null;

  const { scheduleReconcile, remount } = subscriptions.hold({
    // Asked for as a function, so it always reflects the current set of expanded keys.
    getWanted: () => filterReachableKeys(expanded),
    onListed: takeListings,
    onSnapshot: (listing) => takeListings([listing]),
    onDelta(delta) {
      const key = toExplorerKey(delta.target);
      // Changes to file contents alone do not alter a listing, and directories that cannot be
      // reached are not followed, so both are skipped.
      if (!filterReachableKeys(expanded).has(key) || delta.changes.every(({ op }) => op === 'modified')) return;
      // The delta is applied to the listing first; then each listing's key follows the same delta.
      // When a directory is renamed, the listings inside it are kept under their new keys, and
      // those with no key left are dropped.
      const listings = [...applyFsDelta(entries, key, delta.changes)].flatMap(([directory, listing]) => {
        const followed = followKey(directory, delta);
        return followed === undefined ? [] : [[followed, listing] as const];
      });
      entries = new Map(listings);
      // Expanded keys follow too, so a renamed directory stays unfolded.
      expanded = followKeys(expanded, delta);
      publish();
    },
  });

  function takeListings(listings: FsDirectorySnapshot[]): void {
    // A listing may arrive after its directory was folded away; such late ones are dropped. The
    // rest replace older listings under the same key.
    const reachable = filterReachableKeys(expanded);
    const taken = listings.map(({ target, entries }) => [toExplorerKey(target), entries] as const);
    entries = new Map([...entries, ...taken.filter(([key]) => reachable.has(key))]);
    publish();
  }

  function publish(): void {
    // The expanded set is spread into an array because JSON would turn a Set into an empty object
    // and hide changes from the comparison below.
    const next = {
      projectId,
      treeData: buildExplorerTree(entries, expanded, roots),
      selected,
      expanded: [...expanded],
    };
    // An equal snapshot is not set again, so views are not notified and the treeData they memoize
    // on keeps its identity.
    if (JSON.stringify(next) !== JSON.stringify(snapshot.get())) snapshot.set(next);
  }

  /** Leaving a project whose roots never came must not wipe what was stored for it. */
  function remember({ keepsStoredOverEmpty = false } = {}): void {
    if (!projectId) return;
    // With nothing expanded and the flag set, the stored keys are written back unchanged. Without
    // the flag an empty set is stored as it is, as after collapsing everything.
    const keys = keepsStoredOverEmpty && expanded.size === 0 ? readMemory(projectId).expanded : [...expanded];
    // A null selection becomes undefined, which JSON leaves out.
    writeStored(STORAGE_PREFIX + projectId, JSON.stringify({ expanded: keys, selected: selected ?? undefined }));
  }

  function setExplorerProject(nextId: string | null, nextRoots: readonly ExplorerRoot[]): void {
    const peIds = new Set(nextRoots.map(({ pe_id }) => pe_id));
    // Compares the folders by pe_id whatever their order, so reordered or relabelled roots do not
    // reset the tree.
    const isSame = nextId === projectId && peIds.size === roots.length && roots.every(({ pe_id }) => peIds.has(pe_id));
    if (!isSame) {
      // Must come before projectId changes, or the old state would be stored under the new
      // project. When only the folders changed, the read below gets back what is stored here.
      remember({ keepsStoredOverEmpty: true });
      const isInProject = (key: ExplorerKey) => peIds.has(parseExplorerKey(key).pe_id);
      const memory = nextId ? readMemory(nextId) : { expanded: [], selected: undefined };
      const rootKeys = [...peIds].map((peId) => makeExplorerKey(peId, ''));
      projectId = nextId;
      // The folders that stay in the project also stay subscribed.
      entries = new Map([...entries].filter(([key]) => isInProject(key)));
      // Keys of folders no longer in the project are filtered out. A project with no remembered
      // expansion starts with all its roots unfolded.
      expanded = new Set(memory.expanded.length > 0 ? memory.expanded.filter(isInProject) : rootKeys);
      selected = memory.selected && isInProject(memory.selected) ? memory.selected : null;
      // Runs after expanded is replaced, since the wanted keys are taken from it.
      scheduleReconcile();
    }
    // Taken over even when the folders are the same, because a title or status may have changed.
    roots = nextRoots;
    publish();
  }

  // Publishes at once, so the row unfolds immediately; its children follow when the listing comes
  // in.
  function setExpandedKeys(keys: Iterable<ExplorerKey>): void {
    expanded = new Set(keys);
    remember();
    publish();
    scheduleReconcile();
  }

  function selectExplorerKey(key: ExplorerKey | null): void {
    selected = key;
    remember();
    publish();
  }

  function revealExplorerPath(directory: ExplorerFileRef): void {
    // Adds to what is expanded already and folds nothing.
    setExpandedKeys([...expanded, ...listKeysDownTo(directory)]);
  }

  return {
    snapshot,
    setExplorerProject,
    setExpandedKeys,
    selectExplorerKey,
    remountExplorerRoot: remount,
    collapseAllExplorer: () => setExpandedKeys([]),

    /** Unfolds the way to an item and selects it. It may be listed only later. */
    showItem(item: ExplorerFileRef): void {
      // Expands the parent's path and not the item itself, so a directory shown this way is not
      // unfolded by it.
      revealExplorerPath(parentRef(item));
      selectExplorerKey(toExplorerKey(item));
    },
  };
}

/**
 * Stored data may be absent or malformed, so each field is checked by itself: keys that are not
 * strings are dropped, and a bad selection does not cost the expanded list.
 */
function readMemory(projectId: string): { expanded: ExplorerKey[]; selected?: ExplorerKey } {
  const stored = parseJson(readStored(STORAGE_PREFIX + projectId) ?? '');
  const { expanded, selected } = isRecord(stored) ? stored : {};
  return {
    expanded: Array.isArray(expanded) ? expanded.filter((key) => typeof key === 'string') : [],
    selected: typeof selected === 'string' ? selected : undefined,
  };
}
