const PARALLEL_REQUESTS = 16;

/** `Promise.allSettled` for any number of requests: a browser refuses them once some hundreds are waiting. */
export async function settleAll<Item, Result>(
  items: readonly Item[],
  request: (item: Item) => Promise<Result>,
): Promise<PromiseSettledResult<Result>[]> {
  const results: PromiseSettledResult<Result>[] = [];
  const remaining = items.entries();
  async function work(): Promise<void> {
    for (const [index, item] of remaining) {
      const [result] = await Promise.allSettled([request(item)]);
      results[index] = result;
    }
  }
  await Promise.all(Array.from({ length: PARALLEL_REQUESTS }, work));
  return results;
}
