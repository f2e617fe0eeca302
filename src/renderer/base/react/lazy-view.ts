import { type ComponentType, createElement, lazy, Suspense, type SuspenseProps } from 'react';
import { createStore, useStore } from './store.ts';

const arrivals = createStore(0);

/** A view whose code is fetched when it is first shown: `lazyView(() => import('./Page.tsx'), 'Page')`. */
export function lazyView<Name extends string, Props>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
) {
  return lazy(async (): Promise<{ default: ComponentType<Props> }> => {
    const module = await load();
    // When React has seen it too.
    setTimeout(() => arrivals.update((count) => count + 1));
    return { default: module[name] };
  });
}

/**
 * Stands around lazy views and shows the `fallback` until their code has come. Left to itself, React keeps a fallback
 * for 300 ms however soon that is. A change of state ends the wait.
 */
export function LazyBoundary(props: SuspenseProps) {
  useStore(arrivals);
  return createElement(Suspense, props);
}
