/*
 * Keeps the paths of the open folders in local storage and mirrors them into React state. A change
 * is written to storage first and then sent as a page event, which updates the hooks in this
 * window. Other windows get the browser's storage event instead, and read the list again.
 */
import { useEffect, useState } from 'react';
import { readStoredTexts, writeStored } from '../../base/platform/local-storage.ts';
import { dispatchPageEvent, onPageEvent } from '../../base/platform/page-events.ts';

export const WORKSPACE_EXPANSION_STORAGE_KEY = 'kestui_workspace_expansion';

/** The folders whose groups are open in the sider. */
export function readExpandedWorkspaces(): string[] {
  return readStoredTexts(WORKSPACE_EXPANSION_STORAGE_KEY);
}

/** Stores them, and tells the rest of the window. */
export function broadcastExpandedWorkspaces(expandedWorkspaces: string[]): void {
  writeStored(WORKSPACE_EXPANSION_STORAGE_KEY, JSON.stringify(expandedWorkspaces));
  dispatchPageEvent('kestui:workspace-expansion-changed', { expandedWorkspaces });
}

export function useExpandedWorkspaces(): string[] {
  const [paths, setPaths] = useState(readExpandedWorkspaces);
  useEffect(() => {
    function followOtherWindow({ key }: StorageEvent): void {
      // Storage events arrive for other keys too, and those must not cause a redraw.
      if (key === WORKSPACE_EXPANSION_STORAGE_KEY) setPaths(readExpandedWorkspaces());
    }
    // An event that carries no list falls back to what is stored.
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
