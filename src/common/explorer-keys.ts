import { childRef, type ExplorerFileRef, type FsDelta, parentRef } from './records/explorer.ts';

/** An `ExplorerFileRef` as one text, for sets and maps. */
export type ExplorerKey = string;

export function makeExplorerKey(peId: string, relativePath: string): ExplorerKey {
  return `${peId}\0${relativePath}`;
}

export function toExplorerKey(ref: ExplorerFileRef): ExplorerKey {
  return makeExplorerKey(ref.pe_id, ref.relative_path);
}

export function parseExplorerKey(key: ExplorerKey): ExplorerFileRef {
  const at = key.indexOf('\0');
  return at < 0 ? { pe_id: key, relative_path: '' } : { pe_id: key.slice(0, at), relative_path: key.slice(at + 1) };
}

/** A key lies within itself. */
export function isKeyWithin(key: ExplorerKey, ancestor: ExplorerKey): boolean {
  const [inner, outer] = [parseExplorerKey(key), parseExplorerKey(ancestor)];
  if (inner.pe_id !== outer.pe_id) return false;
  return outer.relative_path === '' || `${inner.relative_path}/`.startsWith(`${outer.relative_path}/`);
}

/** From the project's folder down to the item itself. */
export function listKeysDownTo(ref: ExplorerFileRef): ExplorerKey[] {
  return [...(ref.relative_path ? listKeysDownTo(parentRef(ref)) : []), toExplorerKey(ref)];
}

/** The expanded directories that can be seen, because all above them are expanded too. */
export function filterReachableKeys(expanded: ReadonlySet<ExplorerKey>): Set<ExplorerKey> {
  const isReachable = (key: ExplorerKey) => listKeysDownTo(parseExplorerKey(key)).every((step) => expanded.has(step));
  return new Set([...expanded].filter(isReachable));
}

export function diffKeySets(wanted: ReadonlySet<ExplorerKey>, current: ReadonlySet<ExplorerKey>) {
  return {
    toAdd: [...wanted].filter((key) => !current.has(key)),
    toRemove: [...current].filter((key) => !wanted.has(key)),
  };
}

/** What `key` is called once `fromKey` has been renamed to `toKey`. */
export function remapExplorerKey(key: ExplorerKey, fromKey: ExplorerKey, toKey: ExplorerKey): ExplorerKey {
  if (key === fromKey) return toKey;
  const isBelow = parseExplorerKey(fromKey).relative_path !== '' && key.startsWith(`${fromKey}/`);
  return isBelow ? toKey + key.slice(fromKey.length) : key;
}

/** What `key` is called after the changes of a directory; nothing when it went with a removed item. */
export function followKey(key: ExplorerKey, { target, changes }: FsDelta): ExplorerKey | undefined {
  const keyOf = (name: string) => toExplorerKey(childRef(target, name));
  let current = key;
  for (const change of changes) {
    if (change.op === 'removed' && isKeyWithin(current, keyOf(change.name))) return undefined;
    if (change.op === 'renamed') current = remapExplorerKey(current, keyOf(change.from), keyOf(change.to));
  }
  return current;
}

export function followKeys(keys: Iterable<ExplorerKey>, delta: FsDelta): Set<ExplorerKey> {
  return new Set([...keys].flatMap((key) => followKey(key, delta) ?? []));
}
