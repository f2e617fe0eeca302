import { useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { TeamSlot } from '../../../../common/records/team.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { moveDraft } from '../../../features/composer/drafts.ts';
import { eventBus } from '../../../state/events/event-bus.ts';

/**
 * Another window may remove the member to whom somebody is writing. The keys then go to the next active member, and
 * the words before them must not stay behind.
 */
export function useWordsToRemovedMember(assistants: readonly TeamSlot[], active: TeamSlot | undefined): void {
  const { t } = useTranslation();
  const lastActive = useRef(active);
  useLayoutEffect(() => {
    const former = lastActive.current;
    lastActive.current = active;
    if (!former || !active || assistants.some(({ slot_id }) => slot_id === former.slot_id)) return;
    if (!moveDraft(former.conversation_id, active.conversation_id)) return;
    toast.warning(t('team.memberGone', { name: former.assistant_name, other: active.assistant_name }));
    eventBus.emit('sendbox.focus', active.conversation_id);
  }, [assistants, active, t]);
}
