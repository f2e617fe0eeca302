import { useTranslation } from 'react-i18next';
import { Alert, Button } from '../../../base/kit/index.ts';
import { useConversationArtifacts } from '../../../state/messages/ConversationArtifactsProvider.tsx';
import { findManagedError } from '../../../state/messages/managed-errors.ts';
import { describeCheckpoint } from './checkpoint.ts';
import styles from './TaskCheckpointBanner.module.css';
import { useCheckpoint } from './use-checkpoint.ts';

/** Offers to go on with a paused task, and says when its state or its results could not be loaded. */
export function TaskCheckpointBanner({ conversationId }: { conversationId: string }) {
  const { t } = useTranslation(undefined, { keyPrefix: 'conversation.taskSurface' });
  const { loadError, refresh } = useConversationArtifacts();
  const { checkpoint, hasFailed, isResuming, reload, resume } = useCheckpoint(conversationId, refresh);
  if (!checkpoint && !hasFailed && !loadError) return null;

  return (
    <section className={styles.banner} aria-label={t('title')}>
      {checkpoint && (
        <Alert
          type="warning"
          showIcon
          title={t('pausedTitle')}
          description={
            <>
              {describeCheckpoint(checkpoint).map(({ key, values }) => (
                <p key={key}>{t(key, { ...values })}</p>
              ))}
              {checkpoint.pause_reason && <PauseReason reason={checkpoint.pause_reason} />}
            </>
          }
          action={
            <Button type="primary" loading={isResuming} onClick={resume}>
              {t('resume')}
            </Button>
          }
        />
      )}
      {(loadError || hasFailed) && (
        <Alert
          type="warning"
          showIcon
          title={t(loadError ? 'loadFailed' : 'checkpointLoadFailed')}
          action={
            <Button type="text" size="small" onClick={() => (loadError ? refresh() : reload())}>
              {t('reload')}
            </Button>
          }
        />
      )}
    </section>
  );
}

/** The backend gives the code of the refusal. */
function PauseReason({ reason }: { reason: string }) {
  const { t } = useTranslation();
  const known = findManagedError(reason);
  return <p dir="auto">{known ? t(`conversation.managedError.${known.kind}.title`) : reason}</p>;
}
