import type { FileRef } from '../../../../common/records/file.ts';
import { onSignOut } from '../../../base/auth/session.ts';
import type { GuidRouteState } from '../../../base/navigation/route-state.ts';
import { keepTextsOverReload } from '../../../base/platform/reload.ts';
import { createStore } from '../../../base/react/store.ts';
import { appendDraftText } from '../../../features/composer/drafts.ts';
import { getFileRefPath, makeUploadFileRef } from '../../../state/files/file-ref.ts';

export interface GuidDraft {
  input: string;
  files: FileRef[];
  /** The working folder; empty for none. */
  dir: string;
}

export const EMPTY_DRAFT: GuidDraft = { input: '', files: [], dir: '' };

/** It outlives the page, so that who leaves to add a model finds the text again. */
export const draftStore = createStore({ ...EMPTY_DRAFT, ...readLeftText() });
onSignOut(
  () => draftStore.set(EMPTY_DRAFT),
  () => draftStore.get().input.trim() !== '',
);

function readLeftText(): Partial<GuidDraft> {
  return keepTextsOverReload('orvel.home-draft', () => ({ input: draftStore.get().input }));
}

export function changeDraft(change: Partial<GuidDraft>): void {
  draftStore.update((draft) => ({ ...draft, ...change }));
}

export function attachFiles(added: readonly FileRef[]): void {
  const files = new Map([...draftStore.get().files, ...added].map((file) => [getFileRefPath(file), file]));
  changeDraft({ files: [...files.values()] });
}

export function removeFile(path: string): void {
  changeDraft({ files: draftStore.get().files.filter((file) => getFileRefPath(file) !== path) });
}

/** The draft after a navigation to the page: an arrival from another one, or a new start on it. */
export function applyRouteState(draft: GuidDraft, state: GuidRouteState, isArrival: boolean): GuidDraft {
  const { prefillPrompt, prefillFiles = [], preservePrefillDraft, workspace } = state;
  if (prefillPrompt && !preservePrefillDraft) {
    return { input: prefillPrompt, files: prefillFiles.map(makeUploadFileRef), dir: workspace ?? '' };
  }
  const hasContent = draft.input !== '' || draft.files.length > 0;
  const kept = preservePrefillDraft || (hasContent && (isArrival || workspace)) ? draft : EMPTY_DRAFT;
  return { input: appendDraftText(kept.input, prefillPrompt ?? ''), files: kept.files, dir: workspace ?? kept.dir };
}
