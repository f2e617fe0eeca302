/*
 * Turns directory listings into the rows of the tree through pure functions, apart from the set of
 * ops already warned about. applyFsDelta brings a listing up to date with reported changes,
 * buildExplorerTree nests the listings under the project's roots, and flattenTree lays the nested
 * nodes out as rows with a depth. Each returns new data and leaves its input as it was.
 */
import { type ExplorerKey, makeExplorerKey, toExplorerKey } from '../../../../common/explorer-keys.ts';
import {
  childRef,
  type ExplorerEntry,
  type ExplorerFileRef,
  type FsDeltaChange,
} from '../../../../common/records/explorer.ts';
import type { ExplorerRoot } from '../../../state/projects/project-record.ts';

/**
 * A missing key means that the directory is not listed, which differs from an empty listing.
 */
export type DirectoryEntries = ReadonlyMap<ExplorerKey, readonly ExplorerEntry[]>;

export interface ExplorerTreeNode {
  key: ExplorerKey;
  title: string;
  isLeaf: boolean;
  excluded?: true;
  /** Only roots have these two. */
  role?: ExplorerRoot['role'];
  runtimeStatus?: string;
  /** Only when it is expanded and listed. */
  children?: ExplorerTreeNode[];
}

export interface ExplorerRow extends ExplorerTreeNode {
  depth: number;
  isExpanded?: boolean;
}

/**
 * Base sensitivity ignores case and accents when comparing, so "a", "A" and "á" rank as equal.
 */
const collator = new Intl.Collator(undefined, { sensitivity: 'base' });
const warnedOps = new Set<string>();

export function applyFsDelta(map: DirectoryEntries, key: ExplorerKey, changes: readonly FsDeltaChange[]) {
  const listed = map.get(key);
  // Without a full listing there is nothing to apply changes to, and a listing made of the changes
  // alone would look complete. The same map comes back.
  if (!listed) return map;
  // Keyed by name, so adding a name that is already there replaces its entry instead of doubling
  // it.
  const entries = new Map(listed.map((entry) => [entry.name, entry]));
  // The order matters: a file added as a.txt and then renamed to b.txt ends up as b.txt only.
  for (const change of changes) {
    const { op } = change;
    if (change.op === 'added') {
      const { op: _, ...entry } = change;
      entries.set(entry.name, entry);
    } else if (change.op === 'removed') {
      entries.delete(change.name);
    } else if (change.op === 'renamed') {
      // Read before the delete, or the kind of the entry would be lost. Renaming a name that is
      // not listed adds nothing.
      const entry = entries.get(change.from);
      entries.delete(change.from);
      if (entry) entries.set(change.to, { ...entry, name: change.to });
    } else if (op !== 'modified') {
      warnOfUnknownOp(op);
    }
  }
  return new Map(map).set(key, [...entries.values()]);
}

export function buildExplorerTree(
  map: DirectoryEntries,
  expanded: ReadonlySet<ExplorerKey>,
  roots: readonly ExplorerRoot[],
): ExplorerTreeNode[] {
  function childrenOf(directory: ExplorerFileRef): Pick<ExplorerTreeNode, 'children'> {
    const key = toExplorerKey(directory);
    // A folded directory gets no children even when its listing is known, which also ends the
    // recursion there.
    const entries = expanded.has(key) ? map.get(key) : undefined;
    // toSorted makes a copy, as the listing itself is shared and readonly.
    const children = entries?.toSorted(compareExplorerEntries).map(({ name, kind, excluded }) => {
      const ref = childRef(directory, name);
      const node = { key: toExplorerKey(ref), title: name, isLeaf: kind !== 'dir', ...(excluded && { excluded }) };
      return node.isLeaf ? node : { ...node, ...childrenOf(ref) };
    });
    return children ? { children } : {};
  }
  // Roots keep the order they are given in and are not sorted like entries. Their remaining fields
  // are spread over the node.
  return roots.map(({ pe_id, ...root }) => ({
    key: makeExplorerKey(pe_id, ''),
    isLeaf: false,
    ...root,
    ...childrenOf({ pe_id, relative_path: '' }),
  }));
}

/**
 * Parents come right before their children: a root has depth 0, its entries depth 1. isExpanded
 * stays undefined for a file, and is true for an expanded directory whose listing has yet to
 * arrive.
 */
export function flattenTree(nodes: ExplorerTreeNode[], expanded: ReadonlySet<ExplorerKey>, depth = 0): ExplorerRow[] {
  return nodes.flatMap((node) => [
    { ...node, depth, isExpanded: node.isLeaf ? undefined : expanded.has(node.key) },
    ...flattenTree(node.children ?? [], expanded, depth + 1),
  ]);
}

function compareExplorerEntries(a: ExplorerEntry, b: ExplorerEntry): number {
  // Directories come first: for a directory "b" and a file "a" the difference decides before the
  // names are compared.
  return Number(b.kind === 'dir') - Number(a.kind === 'dir') || collator.compare(a.name, b.name);
}

/**
 * Warns once per op, so that a stream of the same unknown change does not flood the console.
 */
function warnOfUnknownOp(op: string): void {
  if (warnedOps.has(op)) return;
  warnedOps.add(op);
  console.warn(
    `[explorer] ignoring unknown fs/delta op "${op}" — this build does not handle it, so the change is not reflected. The frontend is behind the backend's protocol.`,
  );
}
