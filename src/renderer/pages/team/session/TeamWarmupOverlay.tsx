import { useTranslation } from 'react-i18next';
import { toMemberStyle } from '../../../state/teams/conversation-color.ts';
import { FailureMark, MemberAvatar } from '../member/TeamAgentIdentity.tsx';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import styles from './TeamWarmupOverlay.module.css';
import type { TeamWarmup } from './use-warmup.ts';

const MOST_AVATARS = 6;

/** Leaves the headers of the panes free, where a member's model can be switched. */
export function TeamWarmupOverlay({ runtimeStatus }: Pick<TeamWarmup, 'runtimeStatus'>) {
  const { t } = useTranslation();
  const { assistants, colorOf } = useTeamTabs();

  return (
    <div className={styles.overlay} data-testid="team-warmup" role="status">
      <div className={styles.avatars}>
        {assistants.slice(0, MOST_AVATARS).map((member) => {
          const status = runtimeStatus[member.slot_id]?.status;
          return (
            <span
              key={member.slot_id}
              className={styles.avatar}
              data-status={status}
              style={toMemberStyle(colorOf(member.slot_id))}
            >
              <MemberAvatar member={member} size={22} />
              {status === 'failed' && <FailureMark />}
            </span>
          );
        })}
      </div>
      <h2>{t('team.warmup.title')}</h2>
      <p className={styles.hint}>{t('team.warmup.subtitle')}</p>
      <div className={styles.bar} />
    </div>
  );
}
