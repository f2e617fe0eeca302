/** A file or folder inside a folder of a project. "/" parts the segments, and "" is that folder itself. */
export interface ExplorerFileRef {
  pe_id: string;
  relative_path: string;
}

export interface ExplorerEntry {
  name: string;
  kind: 'dir' | 'file';
  /** An ignored or internal folder: listed, but not searched. */
  excluded?: true;
}

export interface FsDirectorySnapshot {
  target: ExplorerFileRef;
  entries: ExplorerEntry[];
}

/**
 * Names here are single entries of the delta's `target` folder, not paths. Only "added" brings a
 * whole entry, since the others concern one that was listed before.
 */
export type FsDeltaChange =
  | ({ op: 'added' } & ExplorerEntry)
  | { op: 'removed'; name: string }
  | { op: 'renamed'; from: string; to: string }
  | { op: 'modified'; name: string };

export interface FsDelta {
  target: ExplorerFileRef;
  changes: FsDeltaChange[];
}

export interface WorkspaceSearchHit extends ExplorerFileRef {
  name: string;
}

type Targets = { targets: ExplorerFileRef[] };
type Listing = (params: Targets) => { snapshots: FsDirectorySnapshot[] };
type Transfer = (params: { from: ExplorerFileRef; to_dir: ExplorerFileRef }) => { to: ExplorerFileRef };

/** The realtime topic "fs". */
export interface FsMonitorProtocol {
  calls: {
    'fs/subscribe': Listing;
    'fs/remount': Listing;
    'fs/unsubscribe': (params: Targets) => void;
    'fs/search': (params: { roots: ExplorerFileRef[]; query: string; limit?: number }) => {
      limit_reached?: boolean;
      total?: number;
    };
    'fs/searchCancel': (params: { search_id: number }) => void;
    'fs/rename': (params: { from: ExplorerFileRef; to: ExplorerFileRef }) => void;
    'fs/remove': (params: { target: ExplorerFileRef }) => void;
    'fs/mkdir': (params: { dir: ExplorerFileRef }) => void;
    'fs/createFile': (params: { file: ExplorerFileRef }) => void;
    'fs/copy': Transfer;
    'fs/move': Transfer;
  };
  /**
   * Matches of a search come as notices with its `search_id`; the answer to "fs/search" has room
   * only for the limit and the total.
   */
  notices: {
    'fs/snapshot': FsDirectorySnapshot;
    'fs/delta': FsDelta;
    'fs/searchMatch': { search_id: number; matches: WorkspaceSearchHit[] };
  };
}

/**
 * An empty parent must add no slash: "" and "a" give "a", while "a" and "b" give "a/b".
 */
export function joinRelativePath(parent: string, name: string): string {
  return parent ? `${parent}/${name}` : name;
}

/**
 * Without a slash `lastIndexOf` gives -1, and `slice(0, -1)` would merely cut the last letter.
 * Raised to 0, "b.txt" gives "", as "a/b.txt" gives "a".
 */
export function parentRelativePath(path: string): string {
  return path.slice(0, Math.max(path.lastIndexOf('/'), 0));
}

export function childRef({ pe_id, relative_path }: ExplorerFileRef, name: string): ExplorerFileRef {
  return { pe_id, relative_path: joinRelativePath(relative_path, name) };
}

/**
 * The parent of the top folder is that folder again, because "" stays "". A loop that climbs has
 * to stop at "" by itself, and never leaves the `pe_id` it began with.
 */
export function parentRef({ pe_id, relative_path }: ExplorerFileRef): ExplorerFileRef {
  return { pe_id, relative_path: parentRelativePath(relative_path) };
}
