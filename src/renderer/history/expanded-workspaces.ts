/*
 * Keeps the list of open folder groups in step across the application. Storage holds the list, a
 * page event carries changes within this window, and the browser's `storage` event brings those
 * from other windows. `useExpandedWorkspaces` listens to both.
 */
import { useEffect, useState } from 'react';
import { parseJson } from '../../common/values.ts';
import { dispatchPageEvent, onPageEvent } from '../events/page-events.ts';
import { readStored } from '../utils/local-storage.ts';

export const WORKSPACE_EXPANSION_STORAGE_KEY = 'kestui_workspace_expansion';

/** The folders whose groups are open in the sider. */
export function readExpandedWorkspaces(): string[] {
  const stored = parseJson(readStored(WORKSPACE_EXPANSION_STORAGE_KEY) ?? '');
  // Stored data that is not a list counts as empty, and entries that are not texts are skipped.
  return Array.isArray(stored) ? stored.filter((path) => typeof path === 'string') : [];
}

/** Tells the rest of the window; the caller has stored them. */
export function broadcastExpandedWorkspaces(expandedWorkspaces: string[]): void {
  dispatchPageEvent('kestui:workspace-expansion-changed', { expandedWorkspaces });
}

export function useExpandedWorkspaces(): string[] {
  const [paths, setPaths] = useState(readExpandedWorkspaces);
  useEffect(() => {
    // Browsers do not fire `storage` in the window that wrote the value, which is why the page
    // event is needed as well.
    function followOtherWindow({ key }: StorageEvent): void {
      if (key === WORKSPACE_EXPANSION_STORAGE_KEY) setPaths(readExpandedWorkspaces());
    }
    // An event without a list falls back to storage, so the caller must have stored the new list
    // before it broadcasts.
    const stopListening = onPageEvent('kestui:workspace-expansion-changed', (detail) =>
      setPaths(detail?.expandedWorkspaces ?? readExpandedWorkspaces()),
    );
    window.addEventListener('storage', followOtherWindow);
    return () => {
      stopListening();
      window.removeEventListener('storage', followOtherWindow);
    };
  }, []);
  return paths;
}
