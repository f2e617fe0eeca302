/*
 * Shows images that come from an agent's tools, with buttons to export them. Both components
 * resolve a path against the conversation's workspace: `ToolImage` leaves the drawing to
 * `LocalImageView` and resolves for itself only on download, while `ImageDisplay` resolves first
 * and uses that source for drawing, copying and downloading. Each export runs as one promise,
 * whose outcome `tellOutcome` turns into a toast.
 */
import { Copy, Download } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { useConversationContext } from '../../conversation/conversation-context.ts';
import { getLastSegment } from '../../files/file-names.ts';
import { Image, toast } from '../../kit/index.ts';
import { downloadBlob } from '../../markdown/download.ts';
import { LocalImageView } from '../../markdown/LocalImageView.tsx';
import { getImageFileName } from '../../messages/tool-result.ts';
import { IconButton } from '../../widgets/IconButton.tsx';
import { Note } from '../parts/marks.tsx';
import { copyImage, fetchImage, resolveImageSource } from './image-files.ts';
import styles from './tools.module.css';

const GENERATED_IMAGE_WIDTH = 197;

/** An image that a tool has saved. */
export function ToolImage({ path }: { path: string }) {
  const { t } = useTranslation();
  const workspace = useConversationContext()?.workspace;
  const name = getImageFileName(path);
  // Resolving, fetching and saving share one promise, so a failure at any step ends in the same
  // error toast.
  const download = async () => downloadBlob(await fetchImage(await resolveImageSource(path, workspace)), name);
  return (
    <div className={styles.picture}>
      <LocalImageView src={path} alt={name} />
      <div className={styles.pictureActions}>
        <IconButton
          size="small"
          icon={Download}
          label={t('acp.image.download_aria')}
          tooltip={t('acp.image.download')}
          onClick={() => tellOutcome(download(), t('acp.image.download_success'), t('acp.image.download_error'))}
        />
      </div>
    </div>
  );
}

/** A generated image, which opens in the list's viewer. */
export function ImageDisplay({ imgUrl, relativePath = '' }: { imgUrl: string; relativePath?: string }) {
  const { t } = useTranslation();
  const workspace = useConversationContext()?.workspace;
  // The workspace is part of the key because the same path can resolve differently in another one.
  // A failed lookup is not retried on a timer, nor is the image resolved again when the window
  // regains focus.
  const { data: source, error } = useSWR(['image', imgUrl, workspace], () => resolveImageSource(imgUrl, workspace), {
    shouldRetryOnError: false,
    revalidateOnFocus: false,
  });
  if (error) return <Note tone="error">{t('messages.imageLoadFailed')}</Note>;
  if (!source) return <Note tone="neutral">{t('common.loading')}</Note>;

  const copy = async () => copyImage(await fetchImage(source));
  // Without a usable last segment, as when no `relativePath` was given, the file is saved as
  // `image.png`.
  const download = async () => downloadBlob(await fetchImage(source), getLastSegment(relativePath) || 'image.png');
  return (
    <div className={styles.picture}>
      <Image src={source} width={GENERATED_IMAGE_WIDTH} alt={relativePath || t('acp.image.generated_alt')} />
      <div className={styles.pictureActions}>
        <IconButton
          size="small"
          icon={Copy}
          label={t('common.copy')}
          onClick={() => tellOutcome(copy(), t('messages.copySuccess'), t('messages.copyFailed'))}
        />
        <IconButton
          size="small"
          icon={Download}
          label={t('common.download')}
          onClick={() => tellOutcome(download(), t('messages.downloadSuccess'), t('messages.downloadFailed'))}
        />
      </div>
    </div>
  );
}

/**
 * Takes an action that is already running and catches its rejection, so the click handlers can
 * drop the returned promise. The error itself goes to the console; the user sees only the
 * `failure` text.
 */
async function tellOutcome(action: Promise<void>, success: string, failure: string): Promise<void> {
  try {
    await action;
    toast.success(success);
  } catch (error) {
    console.error('Failed to export an image:', error);
    toast.error(failure);
  }
}
