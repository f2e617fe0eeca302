/*
 * Turns a job into one row of slots: finished pictures first, each of which can be added to the
 * send box as a reference, then the places still missing.
 */
import { useTranslation } from 'react-i18next';
import { appendFileToSendBox } from '../../../state/events/event-bus.ts';
import type { MediaItem } from '../../../state/messages/display-item.ts';
import { ImageGenerationBlock } from '../../pictures/ImageGenerationBlock.tsx';
import { offerAsReference } from '../../pictures/reference-actions.tsx';
import { type ImageSlot, listMissingSlots } from '../../pictures/slot.ts';
import styles from './media.module.css';

/** The pictures of an agent's job, and the places of those that are still to come. */
export function MediaGenerationCard({ entry: { job, results, modelName, loadError } }: { entry: MediaItem }) {
  const { t } = useTranslation();
  // The key uses the picture's index in job.results, not in the shown results: if only the third
  // of three is shown, its key ends in 2 and stays so when the others appear.
  const pictures = results.map(
    ({ path }): ImageSlot => ({
      key: `${job.id}-${job.results.findIndex((result) => result.path === path)}`,
      state: 'complete',
      path,
      alt: job.prompt,
      ratio: job.ratio,
      ...offerAsReference(t('conversation.taskSurface.reference'), () => appendFileToSendBox(path, job.conversationId)),
    }),
  );
  const notice = loadError ? t('conversation.taskSurface.loadFailed') : undefined;
  // After a load error the missing places stop counting as pending and carry the notice instead.
  const missing = listMissingSlots(job, t).map((slot) => ({
    ...slot,
    modelName: modelName ?? job.model,
    pending: !loadError,
    notice,
  }));

  return (
    <section className={styles.wide} data-media-job-id={job.id} data-media-job-status={job.status}>
      <ImageGenerationBlock slots={[...pictures, ...missing]} downloadLabel={t('conversation.taskSurface.download')} />
    </section>
  );
}
