/*
 * Connects a member's chat surface to the team. The surface gets a binding that replaces plain
 * sending and stopping with team calls addressed by team and slot, and that carries the member's
 * state taken from the run view. Which actions the binding offers depends on that state and on
 * whether the member leads. An empty chat shows a greeting, and for the leader also some
 * suggestions that fill the composer.
 */
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import type { TeamSlot } from '../../../../common/records/team.ts';
import { useStore } from '../../../base/react/store.ts';
import { askAgain } from '../../../base/transport/ask-again.ts';
import { MemberChatSurface } from '../../../features/chat/ConversationChatSurface.tsx';
import type { TeamRuntimeBinding } from '../../../features/chat/team-binding.ts';
import { suggestDraftText } from '../../../features/composer/drafts.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { isLeader } from '../model/members.ts';
import type { TeamRunView } from '../model/run-view.ts';
import { describeComposer } from '../model/work-status.ts';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import { interruptMember, stopMember } from './member-calls.ts';
import { MemberAvatar } from './TeamAgentIdentity.tsx';
import styles from './TeamMemberPane.module.css';

/**
 * The names end translation keys, and their order is the order of the buttons.
 */
const SUGGESTIONS = { debate: '🎭', add_member: '➕', expert_review: '🧠' };

interface TeamChatViewProps {
  member: TeamSlot;
  conversation: Conversation;
  runView: TeamRunView;
}

export function TeamChatView({ member, conversation, runView }: TeamChatViewProps) {
  const { t } = useTranslation();
  const { team_id, activeSlotId, switchTab } = useTeamTabs();
  const { slot_id } = member;
  const slot = { team_id, slot_id };
  // Selects just this slot's entry, which is undefined when the run has none for it. Hence the
  // optional access below.
  const work = useStore(runView, ({ slotRezuBySlot }) => slotRezuBySlot[slot_id]);
  const sessionStopped = useStore(runView, (view) => view.sessionStopped);
  const { sendMessage, sendMessageToAgent, attachAgent, releaseHeld, dropHeld } = ipcBridge.team;

  // An action left undefined is one not on offer. Held messages can be released or dropped only
  // when nothing blocks the slot: two held messages with "runtime_failed" give a retry, but no
  // release. Interrupting needs a running turn and a member who is not the leader.
  const team: TeamRuntimeBinding = {
    ...describeComposer(work, sessionStopped, t),
    async send(message) {
      // The leader and the other members are reached by different calls. The message is spread
      // last, so its fields would win over the address if names ever met.
      const { invoke } = isLeader(member) ? sendMessage : sendMessageToAgent;
      await runView.applyAck(askAgain(() => invoke({ ...slot, ...message })));
    },
    onStop: () => stopMember(slot, runView),
    onRetryStart: work?.blocked_reason === 'runtime_failed' ? () => attachAgent.invoke(slot) : undefined,
    held:
      work?.held_count && !work.blocked_reason
        ? { release: () => releaseHeld.invoke(slot), drop: () => dropHeld.invoke(slot) }
        : undefined,
    onInterruptSend:
      work?.active_turn_id && !isLeader(member) ? (message) => interruptMember(slot, message) : undefined,
    isActive: slot_id === activeSlotId,
    // Focus inside a chat makes its member the active one, which keeps tabs and panes in step.
    onFocus: () => switchTab(slot_id),
  };
  // Memoized so that the surface gets the same element until the member changes, not a new one at
  // each update of the run.
  const emptySlot = useMemo(() => <TeamChatEmptyState member={member} />, [member]);

  // The key remounts the surface when the slot gets another conversation, so nothing local carries
  // over.
  return (
    <MemberChatSurface key={conversation.id} agentName={member.assistant_name} {...{ conversation, team, emptySlot }} />
  );
}

function TeamChatEmptyState({ member }: { member: TeamSlot }) {
  const { t } = useTranslation();

  // Nothing is sent here: the text goes to the draft, and the focus follows so that the user can
  // edit it first.
  function suggest(content: string): void {
    suggestDraftText(member.conversation_id, content);
    eventBus.emit('sendbox.focus', member.conversation_id);
  }

  return (
    <div className={styles.empty} data-testid="team-chat-empty-state">
      <MemberAvatar member={member} size={48} />
      <h2 dir="auto">{member.assistant_name}</h2>
      <p dir="auto">{t(isLeader(member) ? 'team.emptyState.leaderGreeting' : 'team.emptyState.memberGreeting')}</p>
      {isLeader(member) &&
        Object.entries(SUGGESTIONS).map(([name, icon]) => {
          const text = t(`team.emptyState.suggestions.${name}`);
          return (
            <button key={name} type="button" className={styles.suggestion} onClick={() => suggest(text)}>
              <span aria-hidden>{icon}</span>
              {text}
            </button>
          );
        })}
    </div>
  );
}
