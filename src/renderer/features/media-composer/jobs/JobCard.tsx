import { Download, FolderDown, Frame, Pencil, RotateCw, Square } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { isJobBusy, type MediaJob } from '../../../../common/records/media.ts';
import { FailureDetail, Status, type Tone } from '../../../base/forms/Status.tsx';
import { Button, toast } from '../../../base/kit/index.ts';
import { formatDateTime } from '../../../base/language/format.ts';
import { globalNavigate } from '../../../base/navigation/navigation.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { unwrapBridgeResult } from '../../../base/transport/bridge-result.ts';
import { findDirection } from '../../../base/values/text.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { formatCreditCount } from '../../../state/account/credits.ts';
import { saveManyMedia, saveMediaAs, tellWhereSaved } from '../../../state/media/save.ts';
import { ImageGenerationBlock } from '../../pictures/ImageGenerationBlock.tsx';
import { offerAsReference } from '../../pictures/reference-actions.tsx';
import { type ImageSlot, listMissingSlots, parseAspectRatio } from '../../pictures/slot.ts';
import { describeMediaFailure } from '../composer/optimize.ts';
import { toFileAddress } from '../composer/references.ts';
import styles from './jobs.module.css';

const TONES: Record<MediaJob['status'], Tone> = {
  queued: 'neutral',
  running: 'neutral',
  completed: 'success',
  failed: 'danger',
  interrupted: 'warning',
};
const WHEN = { dateStyle: 'medium', timeStyle: 'short' } as const;
const SMALL = { type: 'text', size: 'small' } as const;

interface Props {
  job: MediaJob;
  onReference(path: string): void;
  /** Wants the words and references back in the composer. */
  onEdit(): void;
  onChanged(): void;
}

export function JobCard({ job, onReference, onEdit, onChanged }: Props) {
  const { t, i18n } = useTranslation();
  const { id, kind, prompt, ratio, resolution, duration, actualCredits, funding, status, results } = job;
  const credits = actualCredits ?? job.estimatedCredits;
  const { cancel, resume, download } = ipcBridge.mediaStudio;
  const isBusy = isJobBusy(job);
  const isUnfinished = !isBusy && status !== 'completed';
  const failure = job.error && describeMediaFailure(job.error);
  const warning = isUnfinished && !job.canResume && t('settings.media.failures.maybeCharged');
  const paths = results.map(({ path }) => path);
  const [video] = kind === 'video' ? paths : [];
  const steer = (call: typeof cancel) =>
    call
      .invoke({ id })
      .then(unwrapBridgeResult)
      .then(onChanged, (error: unknown) => toast.error(describeMediaFailure(error)));

  const pictures = (kind === 'image' ? paths : []).map((path, index): ImageSlot => {
    const reference = offerAsReference(t('settings.media.reference'), () => onReference(path));
    const toCanvas = isDesktopApp() && (
      <IconButton
        icon={Frame}
        size="small"
        label={t('settings.media.toCanvas')}
        onClick={() => globalNavigate('/canvas', { state: { picture: { path, name: prompt } } })}
      />
    );
    return {
      key: `${id}-${index}`,
      state: 'complete',
      src: toFileAddress(path),
      path,
      alt: prompt,
      ratio,
      actions: (
        <>
          {reference.actions}
          {toCanvas}
        </>
      ),
      galleryActions: (closeGallery) => (
        <>
          {reference.galleryActions?.(closeGallery)}
          {toCanvas}
        </>
      ),
    };
  });
  // A job that has ended with nothing needs no empty frames: its words say it all.
  const slots = [...pictures, ...(isBusy || pictures.length > 0 ? listMissingSlots(job, t) : [])];

  return (
    <article className={styles.job} data-testid="media-job" data-status={status}>
      <p className={styles.prompt} dir={findDirection(prompt)} title={prompt}>
        {prompt}
      </p>
      <div className={styles.facts}>
        <Status tone={TONES[status]}>{t(`settings.media.status.${status}`)}</Status>
        <bdi>{job.model}</bdi>
        <bdi>{ratio}</bdi>
        {resolution && <bdi>{resolution}</bdi>}
        {duration && <span>{t('settings.media.secondsLabel', { count: duration })}</span>}
        {credits !== undefined && (
          <span>
            {t(`settings.media.${actualCredits === undefined ? 'estimated' : 'actual'}Credits`, {
              credits: formatCreditCount(credits, i18n.language),
            })}
          </span>
        )}
        {funding && <span>{t(`settings.media.${funding}Funding`)}</span>}
        <span>{formatDateTime(job.createdAt, i18n.language, WHEN)}</span>
      </div>
      {slots.length > 0 && <ImageGenerationBlock slots={slots} />}
      {video && (
        // biome-ignore lint/a11y/useMediaCaption: a generated video comes without captions
        <video
          className={styles.video}
          style={{ aspectRatio: parseAspectRatio(ratio) }}
          src={toFileAddress(video)}
          controls
          playsInline
          preload="metadata"
          aria-label={prompt}
        />
      )}
      {failure && <FailureDetail text={`${t('settings.media.failed')}: ${failure}`} />}
      {warning && warning !== failure && <FailureDetail text={warning} />}
      <div className={styles.actions}>
        {isBusy && (
          <Button {...SMALL} icon={<Square size={14} />} onClick={() => steer(cancel)}>
            {t('settings.canvas.stopGeneration')}
          </Button>
        )}
        {isUnfinished && job.canResume && (
          <Button size="small" icon={<RotateCw size={14} />} onClick={() => steer(resume)}>
            {t('settings.media.resume')}
          </Button>
        )}
        {isUnfinished && (
          <Button {...SMALL} icon={<Pencil size={14} />} onClick={onEdit}>
            {t('conversation.stream.retryEdit')}
          </Button>
        )}
        {video && isDesktopApp() && (
          <Button
            {...SMALL}
            icon={<Download size={14} />}
            onClick={() => tellWhereSaved(download.invoke({ id, index: 0 }))}
          >
            {t('settings.media.download')}
          </Button>
        )}
        {(video || paths.length > 1) && (
          <Button
            {...SMALL}
            icon={<FolderDown size={14} />}
            onClick={() => (video ? saveMediaAs(video) : saveManyMedia(paths))}
          >
            {t(video ? 'settings.media.saveAs' : 'settings.media.saveAll')}
          </Button>
        )}
      </div>
    </article>
  );
}
