/*
 * Makes stores of media queries, whose value is read live from the browser's list and whose
 * listeners hear its changes.
 */
import type { ReadableStore } from '../react/store.ts';

/** Whether a media query matches; never, where there are no media queries. */
export function watchMediaQuery(query: string): ReadableStore<boolean> {
  // Created at first use and then shared, so that unsubscribing reaches the list that was
  // subscribed to.
  let list: MediaQueryList | undefined;
  function getList(): MediaQueryList | undefined {
    list ??= globalThis.matchMedia?.(query);
    return list;
  }
  return {
    get: () => getList()?.matches ?? false,
    subscribe(listener) {
      getList()?.addEventListener('change', listener);
      return () => getList()?.removeEventListener('change', listener);
    },
  };
}

export const reducedMotion = watchMediaQuery('(prefers-reduced-motion: reduce)');
export const touchScreen = watchMediaQuery('(pointer: coarse)');
