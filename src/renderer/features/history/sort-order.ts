/** Pinned conversations are ordered by keys with gaps, so that a move changes only the key of what was moved. */
export const SORT_ORDER_STEP = 1000;

interface Sortable {
  id: string;
  sortOrder?: number;
}

export function sortOrderBetween(previous: number | undefined, next: number | undefined): number {
  if (previous === undefined) return next === undefined ? SORT_ORDER_STEP : next - SORT_ORDER_STEP;
  return next === undefined ? previous + SORT_ORDER_STEP : (previous + next) / 2;
}

export function needsSortOrderRenormalize(items: readonly Pick<Sortable, 'sortOrder'>[]): boolean {
  const keys = items.flatMap(({ sortOrder }) => sortOrder ?? []).sort((a, b) => a - b);
  return keys.some((key, index) => (keys[index + 1] ?? Number.POSITIVE_INFINITY) - key < 1);
}

export function renormalizeSortOrders(items: readonly Sortable[]): Required<Sortable>[] {
  return fillMissingSortOrders(items.map(({ id }) => ({ id })));
}

export function fillMissingSortOrders(items: readonly Sortable[]): Required<Sortable>[] {
  return items.map(({ id, sortOrder }, index) => ({ id, sortOrder: sortOrder ?? (index + 1) * SORT_ORDER_STEP }));
}

/** The keys to store when an item takes the place of another. Items that had none get theirs, or they would sort last. */
export function planMove(items: readonly Sortable[], id: string, targetId: string): Required<Sortable>[] {
  const filled = fillMissingSortOrders(items);
  const to = filled.findIndex((item) => item.id === targetId);
  const others = filled.filter((item) => item.id !== id);
  if (id === targetId || to < 0 || others.length === filled.length) return [];

  const moved = others.toSpliced(to, 0, {
    id,
    sortOrder: sortOrderBetween(others[to - 1]?.sortOrder, others[to]?.sortOrder),
  });
  // A key that was filled in by position can be lower than the stored keys before it.
  const isAscending = moved.every(
    (item, index) => item.sortOrder < (moved[index + 1]?.sortOrder ?? Number.POSITIVE_INFINITY),
  );
  const planned = isAscending && !needsSortOrderRenormalize(moved) ? moved : renormalizeSortOrders(moved);
  const stored = new Map(items.map((item) => [item.id, item.sortOrder]));
  return planned.filter((item) => item.sortOrder !== stored.get(item.id));
}
