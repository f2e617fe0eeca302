import { onSignOut } from '../../../base/auth/session.ts';
import { Button, notice } from '../../../base/kit/index.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { globalNavigate, HOME_PATH } from '../../../base/navigation/navigation.ts';
import { rememberFirstDrafts } from '../../../features/media-composer/move-draft.ts';
import { handChoicesStore } from '../choices/use-guid-choices.ts';
import { draftStore } from './draft.ts';

const KEY = 'draft-set-aside';

export const withdrawOffer = () => notice.close(KEY);
onSignOut(withdrawOffer);

/** Call it before something else takes the place of the draft, or hides it. The person's own words can then be had back. */
export function offerDraftBack(): void {
  const draft = draftStore.get();
  const choices = handChoicesStore.get();
  if (draft.isPrefill || !draft.input.trim()) return;
  const restoreFirstDrafts = rememberFirstDrafts();

  function bringBack(): void {
    withdrawOffer();
    if (draftStore.get() !== draft) offerDraftBack();
    restoreFirstDrafts();
    handChoicesStore.set(choices);
    draftStore.set(draft);
    const state = { preservePrefillDraft: true, selectedAssistantId: choices.assistantId };
    globalNavigate(HOME_PATH, { state });
  }
  const actions = <Button onClick={bringBack}>{i18n.t('guid.bringDraftBack')}</Button>;
  // It stays until it is used or closed: the words are nowhere else.
  notice.info({ key: KEY, title: i18n.t('guid.draftSetAside'), actions, duration: 0 });
}
