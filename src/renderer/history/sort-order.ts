/** Pinned conversations are ordered by keys with gaps, so that a move changes only the key of what was moved. */
export const SORT_ORDER_STEP = 1000;

interface Sortable {
  id: string;
  sortOrder?: number;
}

/**
 * Between 1000 and 2000 this gives 1500. At either end it goes one step beyond the neighbour, and
 * the first key of all is 1000.
 */
export function sortOrderBetween(previous: number | undefined, next: number | undefined): number {
  if (previous === undefined) return next === undefined ? SORT_ORDER_STEP : next - SORT_ORDER_STEP;
  return next === undefined ? previous + SORT_ORDER_STEP : (previous + next) / 2;
}

/**
 * True when two neighbouring keys are less than 1 apart, equal keys included. Missing keys are
 * ignored, and the last key has no neighbour.
 */
export function needsSortOrderRenormalize(items: readonly Pick<Sortable, 'sortOrder'>[]): boolean {
  const keys = items.flatMap(({ sortOrder }) => sortOrder ?? []).sort((a, b) => a - b);
  return keys.some((key, index) => (keys[index + 1] ?? Number.POSITIVE_INFINITY) - key < 1);
}

export function renormalizeSortOrders(items: readonly Sortable[]): Required<Sortable>[] {
  // Passing only the ids drops the old keys, so all are numbered 1000, 2000, 3000 in the given
  // order.
  return fillMissingSortOrders(items.map(({ id }) => ({ id })));
}

/**
 * Existing keys stay; a third item without one gets 3000.
 */
export function fillMissingSortOrders(items: readonly Sortable[]): Required<Sortable>[] {
  return items.map(({ id, sortOrder }, index) => ({ id, sortOrder: sortOrder ?? (index + 1) * SORT_ORDER_STEP }));
}
