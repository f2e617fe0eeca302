import { changeMediaDraft, dropMediaDraft, getMediaDraft } from './composer/draft.ts';

export { dropMediaDraft };

/** Pictures that a chat's text is to follow. */
export const hasReferences = (draftKey: string) => getMediaDraft(draftKey).files.length > 0;

export function moveReferences(fromKey: string, toKey: string): void {
  if (!hasReferences(fromKey)) return;
  const { prompt: _words, ...draft } = getMediaDraft(fromKey);
  changeMediaDraft(toKey, draft);
  dropMediaDraft(fromKey);
}
