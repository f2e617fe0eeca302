import './images.css';
import { clsx } from 'clsx';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';

export interface ImageProps {
  src: string;
  alt?: string;
  className?: string;
}

/** An image that the browser loads by itself. */
export function AddressedImage({ src, alt = '', className }: ImageProps) {
  const [hasFailed, setFailed] = useState(false);
  if (hasFailed) return <ImageFailure onRetry={() => setFailed(false)} />;
  return (
    <img
      src={src}
      alt={alt}
      className={clsx('markdown-image', className)}
      referrerPolicy="no-referrer"
      onError={() => setFailed(true)}
    />
  );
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
