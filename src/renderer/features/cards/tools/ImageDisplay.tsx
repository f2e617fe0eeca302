/*
 * Shows a picture from an address or a path, with buttons to copy and save it. An effect turns
 * `image` into a source that the browser can load and stores it in `loaded`; the render then shows
 * a loading note, a failure note or the picture. Both buttons work on that resolved source and
 * report through `tellOutcome`.
 */
import { Copy, Download } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Image, toast } from '../../../base/kit/index.ts';
import { canCopyImages, copyImageToClipboard, saveImage } from '../../../base/platform/image-export.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { useConversationContext } from '../../../state/conversations/conversation-context.ts';
import { getLastSegment } from '../../../state/files/file-names.ts';
import { getImageFileName } from '../../../state/messages/tool-result.ts';
import { Note } from '../parts/marks.tsx';
import { resolveImageSource } from './image-files.ts';
import styles from './tools.module.css';

interface ImageDisplayProps {
  /** An address or a path. */
  image: string;
  /** Gives the picture its name, when `image` does not. */
  path?: string;
}

/** A picture that a tool has made. It opens in the list's viewer. */
export function ImageDisplay({ image, path = image }: ImageDisplayProps) {
  const { t } = useTranslation();
  const workspace = useConversationContext()?.workspace;
  // Holds the image that the result belongs to as well as the source. An entry without a source
  // means that loading failed, while no entry means that it is still under way.
  const [loaded, setLoaded] = useState<{ image: string; source?: string }>();
  useEffect(() => {
    // Cleared when the image or workspace changes or the card goes away, so that a slow, outdated
    // answer cannot overwrite a newer one.
    let isWanted = true;
    // The catch comes before the then on purpose: it turns a failure into an undefined source,
    // which is stored too and ends the loading note.
    void resolveImageSource(image, workspace)
      .catch((error: unknown) => void console.error('Failed to load image:', error))
      .then((source) => isWanted && setLoaded({ image, source }));
    return () => {
      isWanted = false;
    };
  }, [image, workspace]);

  // After `image` changes, the first render still holds the previous result. Comparing the two
  // keeps the old picture from appearing under the new name.
  if (loaded?.image !== image) return <Note tone="neutral">{t('common.loading')}</Note>;
  const { source } = loaded;
  if (!source) return <Note tone="error">{t('messages.imageLoadFailed')}</Note>;

  const name = getImageFileName(path);
  const copy = () => copyImageToClipboard(source);
  const download = () => saveImage(source, name);
  // The desktop application tells by itself where the file was saved, or that it was not.
  const downloadSuccess = isDesktopApp() ? undefined : t('acp.image.download_success');
  return (
    <div className={styles.picture}>
      <Image
        src={source}
        alt={getLastSegment(path) || t('acp.image.generated_alt')}
        referrerPolicy="no-referrer"
        onError={() => setLoaded({ image })}
      />
      <div className={styles.pictureActions}>
        {canCopyImages() && (
          <IconButton
            size="small"
            icon={Copy}
            label={t('common.copy')}
            onClick={() => tellOutcome(copy(), t('messages.copySuccess'), t('messages.copyFailed'))}
          />
        )}
        <IconButton
          size="small"
          icon={Download}
          label={t('acp.image.download_aria')}
          tooltip={t('acp.image.download')}
          onClick={() => tellOutcome(download(), downloadSuccess, t('acp.image.download_error'))}
        />
      </div>
    </div>
  );
}

/**
 * Waits for the action and shows one toast for its end. Without a `success` text a good end stays
 * silent, but a failure is still logged and shown.
 */
async function tellOutcome(action: Promise<void>, success: string | undefined, failure: string): Promise<void> {
  try {
    await action;
    if (success) toast.success(success);
  } catch (error) {
    console.error('Failed to export an image:', error);
    toast.error(failure);
  }
}
