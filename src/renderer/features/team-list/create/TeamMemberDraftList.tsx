import { Flag, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import type { TeamAssistantOption } from '../assistant-options.ts';
import { AssistantOptionLabel } from '../TeamAssistantPicker.tsx';
import styles from './create.module.css';

export interface MemberPick {
  /** Each pick has its own, since one assistant may be picked many times. */
  selectionId: string;
  assistant: TeamAssistantOption;
}

interface TeamMemberDraftListProps {
  members: readonly MemberPick[];
  leader: MemberPick | undefined;
  onLeaderChange(member: MemberPick): void;
  onRemove(member: MemberPick): void;
  /** Stands in place of the legend. */
  headerAction?: ReactNode;
}

export function TeamMemberDraftList({
  members,
  leader,
  onLeaderChange,
  onRemove,
  headerAction,
}: TeamMemberDraftListProps) {
  const { t } = useTranslation();
  return (
    <>
      <div className={styles.heading}>
        <h3>{t('team.create.selectedMembersTitleWithCount', { count: members.length })}</h3>
        {headerAction || (
          <span className={styles.legend}>
            <Flag size={14} fill="currentColor" aria-hidden />
            {t('team.create.leaderLegend')}
          </span>
        )}
      </div>
      <p className={styles.hint}>{t('team.create.membersHelper')}</p>
      <div className={styles.members}>
        {members.length === 0 && (
          <div className={styles.empty}>
            <p>{t('team.create.selectAtLeastOneMember')}</p>
            <p className={styles.hint}>{t('team.create.memberHint')}</p>
          </div>
        )}
        {members.map((member) => (
          <div key={member.selectionId} className={styles.member}>
            <AssistantOptionLabel assistant={member.assistant} />
            <IconButton
              icon={Flag}
              label={t(member === leader ? 'team.create.currentLeader' : 'team.create.setAsLeader')}
              aria-pressed={member === leader}
              onClick={() => onLeaderChange(member)}
            />
            <IconButton icon={X} label={t('common.remove')} onClick={() => onRemove(member)} />
          </div>
        ))}
      </div>
    </>
  );
}
