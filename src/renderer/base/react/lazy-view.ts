import { type ComponentType, lazy } from 'react';

export type LazyView = ComponentType & { load?(): Promise<unknown> };

/** A view whose code is fetched when it is first shown: `lazyView(() => import('./Page.tsx'), 'Page')`. */
export function lazyView<Name extends string, Props>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
) {
  const View = lazy(async (): Promise<{ default: ComponentType<Props> }> => ({ default: (await load())[name] }));
  return Object.assign(View, { load });
}
