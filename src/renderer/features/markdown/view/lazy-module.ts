import { useEffect } from 'react';
import { createStore, useStore } from '../../../base/react/store.ts';

/**
 * A hook for a library that is fetched at its first use. It answers nothing until then, so that the view shows its
 * plain form meanwhile, and keeps to it if the fetch fails.
 */
export function createModuleHook<Module>(load: () => Promise<Module>): (isNeeded?: boolean) => Module | undefined {
  const store = createStore<Module | undefined>(undefined);
  return function useModule(isNeeded = true) {
    const module = useStore(store, (loaded) => (isNeeded ? loaded : undefined));
    useEffect(() => {
      if (!isNeeded || module) return;
      load().then(store.set, (error: unknown) => console.error('[MarkdownView] Failed to load a library:', error));
    }, [isNeeded, module]);
    return module;
  };
}
