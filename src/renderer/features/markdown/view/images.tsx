/*
 * Shows an image that the browser fetches, and puts a notice with a retry button in its place when
 * loading fails.
 */
import './images.css';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ImageCard } from '../ImageCard.tsx';

export interface ImageProps {
  src: string;
  alt?: string;
  className?: string;
}

/** An image that the browser loads by itself. */
export function AddressedImage(props: ImageProps & { source?: string }) {
  const [hasFailed, setFailed] = useState(false);
  // The notice replaces the card, so a retry mounts a new card, which makes the browser try the
  // address again.
  if (hasFailed) return <ImageFailure onRetry={() => setFailed(false)} />;
  return <ImageCard {...props} onError={() => setFailed(true)} />;
}

export function ImageFailure({ onRetry }: { onRetry(): void }) {
  const { t } = useTranslation();
  return (
    <span role="status" className="markdown-image-status">
      {t('messages.imageLoadFailed')}
      <button type="button" className="markdown-action" onClick={onRetry}>
        {t('common.retry')}
      </button>
    </span>
  );
}
