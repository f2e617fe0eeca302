import type { TFunction } from 'i18next';
import type { ReactNode } from 'react';
import { isJobBusy, type MediaJob } from '../../../common/records/media.ts';
import { missingResultCount } from '../../state/media/jobs.ts';

export interface ImageSlot {
  key: string;
  state: 'pending' | 'complete' | 'error';
  /** The picture's address. Without it, the host reads `path`. */
  src?: string;
  path?: string;
  alt?: string;
  ratio?: string | number;
  /** This and the next three are for a placeholder. */
  label?: string;
  modelName?: string;
  notice?: string;
  /** False shows a pending slot as not busy. */
  pending?: boolean;
  actions?: ReactNode;
  /** In the gallery, in place of `actions`. */
  galleryActions?(closeGallery: () => void): ReactNode;
  onError?(): void;
}

/** Width by height, of "w:h" or of a number. What is no ratio is a square. */
export function parseAspectRatio(value: string | number | undefined): number {
  const [width = 0, height = 0] = typeof value === 'number' ? [value, 1] : (value ?? '').split(':').map(Number);
  return width > 0 && height > 0 && Number.isFinite(width / height) ? width / height : 1;
}

/** The places of the pictures that a job has not brought. */
export function listMissingSlots(job: MediaJob, t: TFunction): ImageSlot[] {
  const { id, status, ratio, model, results } = job;
  return Array.from({ length: missingResultCount(job) }, (_, index) => ({
    key: `${id}-${results.length + index}`,
    state: isJobBusy(job) ? 'pending' : 'error',
    ratio,
    modelName: model,
    label: t(status === 'completed' ? 'conversation.taskSurface.previewFailed' : `settings.media.status.${status}`),
  }));
}
