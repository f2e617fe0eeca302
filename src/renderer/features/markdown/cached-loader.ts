import { useState } from 'react';

/** The loader, and what it remembers, last as long as the view. */
export function useCachedLoader<Value>() {
  return useState(() => createCachedLoader<Value>())[0];
}

/** Loads each key once. A failure is forgotten, so that the next call tries again. */
export function createCachedLoader<Value>() {
  const loads = new Map<string, Promise<Value>>();
  return (key: string, load: () => Promise<Value>): Promise<Value> => {
    const loading =
      loads.get(key) ??
      load().catch((error: unknown) => {
        loads.delete(key);
        throw error;
      });
    loads.set(key, loading);
    return loading;
  };
}
