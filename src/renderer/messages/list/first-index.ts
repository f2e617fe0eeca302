/** Far enough from zero that no history runs out of indices as it grows upwards. */
export const FIRST_ITEM_INDEX_BASE = 1_000_000;

/**
 * The index for the first of the new keys, such that the items that stay keep theirs and so their place on screen.
 * The old first item may be gone: older rows can fold it into their activity group.
 */
export function nextFirstIndex(firstIndex: number, oldKeys: readonly string[], newKeys: readonly string[]): number {
  if (oldKeys[0] === newKeys[0]) return firstIndex;
  const positions = new Map(newKeys.map((key, position) => [key, position]));
  for (const [oldPosition, key] of oldKeys.entries()) {
    const position = positions.get(key);
    if (position !== undefined) return firstIndex - (position - oldPosition);
  }
  return FIRST_ITEM_INDEX_BASE;
}
