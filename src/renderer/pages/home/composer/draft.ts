import type { FileRef } from '../../../../common/records/file.ts';
import { fieldsOf, itemsOf, textOf } from '../../../../common/values.ts';
import { onSignOut } from '../../../base/auth/session.ts';
import type { GuidRouteState } from '../../../base/navigation/route-state.ts';
import { createWrittenStore } from '../../../base/platform/written-store.ts';
import { appendDraftText } from '../../../features/composer/drafts.ts';
import { hasFirstReferences } from '../../../features/media-composer/move-draft.ts';
import { getFileRefPath, isFileRef, makeUploadFileRef } from '../../../state/files/file-ref.ts';

export interface GuidDraft {
  /** Of the visit, or the new chat, that it began with. */
  startId?: string;
  input: string;
  files: FileRef[];
  /** The working folder; empty for none. */
  dir: string;
  /** Another page wrote it, and the person has not changed it. */
  isPrefill?: boolean;
}

export const EMPTY_DRAFT: GuidDraft = { input: '', files: [], dir: '' };

/** It outlives the page, so that who leaves to add a model finds the text again. */
export const draftStore = createWrittenStore('orvel.home-draft', readLeftDraft);
onSignOut(
  () => draftStore.set(EMPTY_DRAFT),
  () => hasOwnWords(draftStore.get()),
);

/** Or files: whoever has attached some has begun. */
export function hasOwnWords({ isPrefill, input, files }: GuidDraft): boolean {
  return !isPrefill && (input.trim() !== '' || files.length > 0);
}

export function readLeftDraft(left: unknown): GuidDraft {
  const { input, files, dir, isPrefill, startId } = fieldsOf(left);
  return {
    startId: textOf(startId),
    input: textOf(input) ?? '',
    files: itemsOf(files).filter(isFileRef),
    dir: textOf(dir) ?? '',
    isPrefill: isPrefill === true,
  };
}

export function changeDraft(change: Partial<GuidDraft>): void {
  draftStore.update((draft) => ({ ...draft, isPrefill: false, ...change }));
}

export function attachFiles(added: readonly FileRef[]): void {
  const files = new Map([...draftStore.get().files, ...added].map((file) => [getFileRefPath(file), file]));
  changeDraft({ files: [...files.values()] });
}

export function removeFile(path: string): void {
  changeDraft({ files: draftStore.get().files.filter((file) => getFileRefPath(file) !== path) });
}

/** Whether the draft on the page is the one that was sent, or goes on from it. A new chat may begin with the same words. */
export function continuesDraft(draft: GuidDraft, sent: GuidDraft): boolean {
  return draft.startId === sent.startId && draft.input.startsWith(sent.input);
}

/** Whether a navigation to the page finds what was written there before, with all that was chosen for it. */
export function keepsDraft(draft: GuidDraft, state: GuidRouteState, isArrival: boolean): boolean {
  if (state.preservePrefillDraft) return true;
  const isNewStart = state.prefillPrompt || state.resetAssistant || state.selectedAssistantId;
  const hasContent = !draft.isPrefill && (draft.input !== '' || draft.files.length > 0 || hasFirstReferences());
  return !isNewStart && hasContent && (isArrival || state.workspace !== undefined);
}

export function applyRouteState(draft: GuidDraft, state: GuidRouteState, isArrival: boolean): GuidDraft {
  const { prefillPrompt = '', prefillFiles = [], workspace } = state;
  if (!keepsDraft(draft, state, isArrival)) {
    const files = prefillFiles.map(makeUploadFileRef);
    return { input: prefillPrompt, files, dir: workspace ?? '', isPrefill: prefillPrompt !== '' };
  }
  return { ...draft, input: appendDraftText(draft.input, prefillPrompt), dir: workspace ?? draft.dir };
}
