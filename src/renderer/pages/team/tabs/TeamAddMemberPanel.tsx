/*
 * Shows the button that opens the assistant picker, through which a teammate joins the team. A
 * choice is turned into a member spec, added, and then opened as the active tab. The footer offers
 * another way: it leads to the leader's conversation with a suggested text, so that the leader can
 * be told instead.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TeamSlot } from '../../../../common/records/team.ts';
import { toast } from '../../../base/kit/index.ts';
import type { Closing } from '../../../base/menus/Popup.tsx';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { suggestDraftText } from '../../../features/composer/drafts.ts';
import {
  type TeamAssistantOption,
  toMemberSpec,
  useTeamSelectableAssistants,
} from '../../../features/team-list/assistant-options.ts';
import { TeamAssistantPickerPopover } from '../../../features/team-list/TeamAssistantPicker.tsx';
import { eventBus } from '../../../state/events/event-bus.ts';
import { formatConversationCreateError } from '../../../state/failures/word.ts';
import { isLeader } from '../model/members.ts';
import type { TeamMembership } from '../session/use-membership.ts';
import styles from './tabs.module.css';
import { useTeamTabs } from './team-tabs.ts';

export function TeamAddMemberPanel({
  disabled,
  addAssistant,
}: { disabled: boolean } & Pick<TeamMembership, 'addAssistant'>) {
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  const { assistants: members, switchTab } = useTeamTabs();
  const assistants = useTeamSelectableAssistants();
  // The option being added, or undefined when none is. The picker gets it as `pendingAssistantId`.
  const [pendingId, setPendingId] = useState<string>();
  const leader = members.find(isLeader);
  const label = t('team.addMember.title');

  async function add(option: TeamAssistantOption, close: () => void): Promise<void> {
    setPendingId(option.id);
    try {
      // Building the spec stands inside the `try` as well, so its failure is told in the same way
      // as a refused member.
      const { slot_id } = await addAssistant(await toMemberSpec(option, 'teammate'));
      // Closed only after success. On failure the picker is left open for another choice.
      close();
      // If the list doesn't hold the new slot yet, `useTeamTabsValue` falls back to the first
      // member, and picks the new one once it is listed.
      switchTab(slot_id);
    } catch (error) {
      toast.error(formatConversationCreateError(error, t, [option]));
    } finally {
      setPendingId(undefined);
    }
  }

  // All steps go by the leader's own ids, because another member's tab may be active when the
  // picker opens.
  function tellLeader({ slot_id, conversation_id }: TeamSlot): void {
    switchTab(slot_id);
    suggestDraftText(conversation_id, t('team.addMember.tellLeaderPrefill'));
    eventBus.emit('sendbox.focus', conversation_id);
  }

  // Without a leader there is nobody to tell, and the picker gets no footer.
  const renderFooter =
    leader &&
    ((closing: Closing) => (
      <>
        {t('team.addMember.tellLeaderHint')}{' '}
        <button type="button" onClick={closing(() => tellLeader(leader))}>
          {t('team.addMember.tellLeaderCta')}
        </button>
      </>
    ));

  // On mobile the button shows its icon alone, so the `aria-label` is what names it there.
  return (
    <TeamAssistantPickerPopover
      assistants={assistants}
      pendingAssistantId={pendingId}
      isDisabled={disabled}
      subtitle={t('team.addMember.subtitle')}
      onSelect={add}
      renderFooter={renderFooter}
      renderTrigger={(trigger) => (
        <button type="button" className={styles.add} disabled={disabled} aria-label={label} {...trigger}>
          <Plus aria-hidden />
          {!isMobile && label}
        </button>
      )}
    />
  );
}
