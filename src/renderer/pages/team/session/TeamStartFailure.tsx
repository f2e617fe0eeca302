import { RotateCw } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Alert, Button } from '../../../base/kit/index.ts';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import styles from './TeamStartFailure.module.css';
import type { TeamWarmup } from './use-warmup.ts';
import { describeWarmupFailure } from './warmup-failure.ts';

/** Stands above the panes and hides none: all can be read, and those who run can be written to. */
export function TeamStartFailure({ runtimeStatus, error, isRetrying, retry }: TeamWarmup) {
  const { t } = useTranslation();
  const failure = describeWarmupFailure(useTeamTabs().assistants, runtimeStatus, t, error);
  const [closed, setClosed] = useState<string>();
  const key = JSON.stringify(failure);
  if (closed === key) return null;

  return (
    <Alert
      banner
      type="warning"
      className={styles.notice}
      title={failure.title}
      description={
        <>
          {failure.details.length > 0 && (
            <div className={styles.details}>
              {failure.details.map(({ id, text }) => (
                <p key={id}>
                  <bdi>{text}</bdi>
                </p>
              ))}
            </div>
          )}
          <p>{failure.hint}</p>
        </>
      }
      action={
        <Button size="small" icon={<RotateCw aria-hidden />} loading={isRetrying} onClick={retry}>
          {t('team.warmup.retry')}
        </Button>
      }
      closable={{ onClose: () => setClosed(key), 'aria-label': t('common.close') }}
    />
  );
}
