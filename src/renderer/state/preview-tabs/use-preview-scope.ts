import { useLayoutEffect } from 'react';
import { setCurrentProjectId } from '../projects/current-project.ts';
import { closePreviewIfScopeChanged, getPreviewScopeKey } from './scope.ts';
import { showUnsavedText } from './store.ts';

/** For the pages of a conversation and a team: says whose tabs the panel shows, as soon as the page knows. */
export function usePreviewScope(place: { projectId?: string | null; workspace?: string } | undefined): void {
  const projectId = place?.projectId;
  const scopeKey = place && getPreviewScopeKey(projectId, place.workspace);
  useLayoutEffect(() => {
    if (scopeKey === undefined) return;
    setCurrentProjectId(projectId);
    closePreviewIfScopeChanged(scopeKey);
    showUnsavedText();
  }, [scopeKey, projectId]);
}
