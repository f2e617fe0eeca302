import { Clapperboard, Image } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { MediaKind, MediaRequest } from '../../../../common/records/media.ts';
import { Alert, Button } from '../../../base/kit/index.ts';
import { EmptyState, FailedState, LoadingState } from '../../../base/widgets/states.tsx';
import { eventBus } from '../../../state/events/event-bus.ts';
import { useMediaJobs } from '../../../state/media/jobs.ts';
import { hasMediaStudio } from '../../../state/media/profiles.ts';
import { PromptPanel } from '../composer/PromptPanel.tsx';
import { addReferences } from '../composer/references.ts';
import { bringBackOrder, orderMedia, settleOrder } from '../order.ts';
import { JobCard } from './JobCard.tsx';
import styles from './jobs.module.css';

const takeAll = () => true;

/** A conversation's jobs, the newest next to the composer. */
export function MediaConversation({ kind, conversationId }: { kind: MediaKind; conversationId: string }) {
  const { t } = useTranslation();
  const { jobs, failure, refresh } = useMediaJobs(conversationId, takeAll);
  const scroller = useRef<HTMLDivElement>(null);

  useEffect(() => settleOrder(conversationId, jobs ?? []), [conversationId, jobs]);

  const focusComposer = () => eventBus.emit('sendbox.focus', conversationId);

  async function generate(request: MediaRequest): Promise<void> {
    await orderMedia(conversationId, request);
    refresh();
    scroller.current?.scrollTo({ top: 0 });
  }

  return (
    <div className={styles.conversation}>
      <div ref={scroller} className={styles.scroller}>
        {failure !== undefined && !jobs && <FailedState error={failure} onRetry={refresh} />}
        {failure !== undefined && jobs && (
          <Alert
            banner
            type="warning"
            title={failure}
            action={
              <Button size="small" onClick={refresh}>
                {t('common.retry')}
              </Button>
            }
          />
        )}
        {!jobs && failure === undefined && hasMediaStudio() && <LoadingState />}
        {jobs?.length === 0 && (
          <EmptyState icon={kind === 'video' ? Clapperboard : Image} text={t('settings.media.empty')} />
        )}
        {Boolean(jobs?.length) && (
          <div className={styles.column}>
            {jobs?.toReversed().map((job) => (
              <JobCard
                key={job.id}
                job={job}
                onReference={(path) => {
                  addReferences(conversationId, [path]);
                  focusComposer();
                }}
                onEdit={() => {
                  bringBackOrder(conversationId, job);
                  focusComposer();
                }}
                onChanged={refresh}
              />
            ))}
          </div>
        )}
      </div>
      <div className={styles.composer}>
        <PromptPanel kind={kind} draftKey={conversationId} onGenerate={generate} />
      </div>
    </div>
  );
}
