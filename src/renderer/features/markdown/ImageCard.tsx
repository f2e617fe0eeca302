import { isDesktopApp } from '../../base/platform/platform.ts';
import { saveMediaAs } from '../../state/media/save.ts';
import './view/images.css';
import { clsx } from 'clsx';
import { Copy, Download, LoaderCircle } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../base/kit/feedback.ts';
import { canCopyImages, copyImageToClipboard, nameImageFile, saveImage } from '../../base/platform/image-export.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';
import { tellCopyFailed } from './export-text.ts';
import { ActionButton, consumeClick } from './view/ActionButton.tsx';

const ImageViewer = lazyView(() => import('./view/ImageViewer.tsx'), 'ImageViewer');

interface ImageCardProps {
  src: string;
  /** The file that it was read from. */
  source?: string;
  alt?: string;
  className?: string;
  /** Ahead of the card's own. */
  actions?: ReactNode;
  onError?(): void;
}

/** A picture that can be looked at closely, copied and saved. In a link, a click on it follows the link. */
export function ImageCard({ src, source, alt = '', className, actions, onError }: ImageCardProps) {
  const { t } = useTranslation();
  const [isViewed, setViewed] = useState(false);
  const [isCopying, setCopying] = useState(false);

  function copy(): void {
    if (isCopying) return;
    setCopying(true);
    void copyImageToClipboard(src)
      .then(() => toast.success(t('common.copySuccess')), tellCopyFailed)
      .finally(() => setCopying(false));
  }

  function save(): void {
    const name = source ?? alt;
    const mediaType = /^data:([^,]*);base64,/.exec(src)?.[1];
    // The host reads data and the web, but no address that holds only in this window.
    if (isDesktopApp() && mediaType !== undefined) void saveMediaAs(src, nameImageFile(name, mediaType));
    else if (isDesktopApp() && src.startsWith('https:')) void saveMediaAs(src);
    else saveImage(src, name).catch((error: unknown) => toast.error(getErrorMessage(error)));
  }

  return (
    <span className="markdown-image-card">
      <button
        type="button"
        aria-label={alt || t('preview.preview')}
        onClick={({ currentTarget }) => setViewed(!currentTarget.closest('a'))}
      >
        <img
          src={src}
          alt={alt}
          className={clsx('markdown-image', className)}
          referrerPolicy="no-referrer"
          onLoad={({ currentTarget }) => showUnmeasured(currentTarget)}
          onError={onError}
        />
      </button>
      <span className="markdown-image-actions">
        {actions}
        {canCopyImages() && (
          <ActionButton
            icon={isCopying ? LoaderCircle : Copy}
            label={t('messages.copyImage')}
            aria-busy={isCopying}
            onClick={consumeClick(copy)}
          />
        )}
        <ActionButton icon={Download} label={t('settings.media.saveAs')} onClick={consumeClick(save)} />
      </span>
      <LazyBoundary onClose={() => setViewed(false)}>
        {isViewed && <ImageViewer src={src} alt={alt} onCopy={copy} onSave={save} onClose={() => setViewed(false)} />}
      </LazyBoundary>
    </span>
  );
}

/** A drawing without a width takes that of its frame, which takes it from the drawing. */
function showUnmeasured(image: HTMLImageElement): void {
  if (image.clientWidth === 0) image.style.width = `${image.naturalWidth}px`;
}
