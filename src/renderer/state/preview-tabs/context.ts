/*
 * Joins the preview store's state, its active tab and the operations on tabs into one value for
 * views. The strict hook builds on the optional one and throws where that gives null.
 */
import { useMemo } from 'react';
import { useStore } from '../../base/react/store.ts';
import { reloadTabContent, saveContent } from './disk.ts';
import * as tabOperations from './operations.ts';
import { closePreviewIfScopeChanged } from './scope.ts';
import { clearPreviewForScope, closePreview, type PreviewState, previewStore, useHasPreview } from './store.ts';
import type { PreviewTab } from './tab.ts';

/**
 * Made once at module level, so the functions keep their identity between renders.
 */
const OPERATIONS = {
  ...tabOperations,
  closePreview,
  clearPreviewForScope,
  closePreviewIfScopeChanged,
  saveContent,
  reloadTabContent,
};

export type PreviewContextValue = PreviewState & typeof OPERATIONS & { activeTab: PreviewTab | null };

/** Renders again with every change of a tab. A view that only calls operations imports them instead. */
export function usePreviewContext(): PreviewContextValue {
  const preview = useOptionalPreviewContext();
  if (!preview) throw new Error('usePreviewContext must be used within PreviewProvider');
  return preview;
}

export function useOptionalPreviewContext(): PreviewContextValue | null {
  const state = useStore(previewStore);
  const preview = useMemo(() => {
    // An activeTabId that matches no tab gives null, as does having none.
    const activeTab = state.tabs.find((tab) => tab.id === state.activeTabId) ?? null;
    return { ...state, ...OPERATIONS, activeTab };
  }, [state]);
  // Asked last, but the hooks above run in either case, as React needs the same hooks in each
  // render.
  return useHasPreview() ? preview : null;
}
