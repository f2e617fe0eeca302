/*
 * Draws who a team member is: avatar, name and crown, with a status dot and a failure mark as
 * separate pieces. Name and picture come partly from the slot and partly from the assistant behind
 * its conversation, which a shared hook looks up. Both have fallbacks, so a member can be drawn
 * before that lookup has an answer.
 */
import { clsx } from 'clsx';
import { Crown } from 'lucide-react';
import type { ReactNode } from 'react';
import type { TeamSlot, TeamSlotStatus } from '../../../../common/records/team.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { resolveAgentLogo, useAgentLogos } from '../../../state/agents/logos.ts';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import { useConversationAssistantInfo } from '../../../state/assistants/use-conversation-assistant-info.ts';
import { useMemberConversation } from '../../../state/teams/team-cache.ts';
import { isLeader } from '../model/members.ts';
import styles from './TeamAgentIdentity.module.css';

interface TeamAgentIdentityProps {
  member: TeamSlot;
  /** On the avatar's corner. */
  overlay?: ReactNode;
  isGrey?: boolean;
  /**
   * Left out, it follows whether the member is the leader. Passing false hides the crown even on
   * the leader.
   */
  hasCrown?: boolean;
}

/** The name takes the member's colour from an element around it. */
export function TeamAgentIdentity({ member, overlay, isGrey, hasCrown = isLeader(member) }: TeamAgentIdentityProps) {
  const info = useAssistantOf(member);
  return (
    <span className={styles.identity}>
      <span className={clsx(styles.avatar, isGrey && styles.grey)}>
        <MemberAvatar member={member} size={18} />
        {overlay}
      </span>
      <EllipsisText dir="auto">{member.assistant_name || info?.name || 'Assistant'}</EllipsisText>
      {hasCrown && <Crown size={13} className={styles.crown} aria-hidden />}
    </span>
  );
}

export function MemberAvatar({ member, size }: { member: TeamSlot; size: number }) {
  const info = useAssistantOf(member);
  const logos = useAgentLogos();
  // The assistant's own logo comes first, then the slot's icon, then the logo of the backend. `||`
  // is used so that an empty string also moves on to the next.
  const avatar = info?.logo || member.icon || resolveAgentLogo(logos, { backend: member.assistant_backend });
  return <AssistantAvatar assistant={{ avatar: avatar ?? undefined }} shape="bare" imageFit="contain" size={size} />;
}

export function TeamMemberStatusDot({ status }: { status: TeamSlotStatus }) {
  // The raw status serves both as the label for screen readers and as the hook for the styles, so
  // renaming a status affects both.
  return <span className={styles.dot} role="img" aria-label={status} data-status={status} />;
}

/**
 * Hidden from screen readers, so whoever places it must put the failure into words elsewhere.
 */
export function FailureMark() {
  return (
    <span className={styles.failure} aria-hidden>
      !
    </span>
  );
}

/**
 * Goes from the slot to its conversation and from there to the assistant, so the result may be
 * undefined while the conversation is not known.
 */
function useAssistantOf({ conversation_id }: TeamSlot) {
  return useConversationAssistantInfo(useMemberConversation(conversation_id)).info;
}
