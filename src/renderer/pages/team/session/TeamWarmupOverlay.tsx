import { RotateCw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { toMemberStyle } from '../../../state/teams/conversation-color.ts';
import { FailureMark, MemberAvatar } from '../member/TeamAgentIdentity.tsx';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import styles from './TeamWarmupOverlay.module.css';
import type { TeamWarmup } from './use-warmup.ts';
import { describeWarmupFailure } from './warmup-failure.ts';

const MOST_AVATARS = 6;

/** Leaves the headers of the panes free, where a member's model can be switched. */
export function TeamWarmupOverlay({ phase, runtimeStatus, retry }: TeamWarmup) {
  const { t } = useTranslation();
  const { assistants, colorOf } = useTeamTabs();
  if (phase === 'ready') return null;
  const failure = phase === 'error' && describeWarmupFailure(assistants, runtimeStatus, t);

  return (
    <div className={styles.overlay} data-phase={phase} role={failure ? 'alert' : 'status'}>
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
      <h2>{failure ? failure.title : t('team.warmup.title')}</h2>
      {failure && failure.details.length > 0 && (
        <div className={styles.details}>
          {failure.details.map(({ id, text }) => (
            <p key={id} dir="auto">
              {text}
            </p>
          ))}
        </div>
      )}
      <p className={styles.hint}>{failure ? failure.hint : t('team.warmup.subtitle')}</p>
      {failure ? (
        <Button type="primary" icon={<RotateCw aria-hidden />} onClick={retry}>
          {t('team.warmup.retry')}
        </Button>
      ) : (
        <div className={styles.bar} />
      )}
    </div>
  );
}
