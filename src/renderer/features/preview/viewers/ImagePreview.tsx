/*
 * Shows an image from the tab's own content or, when that is empty, from an address read through
 * the bridge. The result passes from loading to the picture, or to a notice if reading or
 * displaying fails.
 */
import { ImageOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { PreviewTabMetadata } from '../../../../common/records/preview.ts';
import { LoadingState } from '../../../base/widgets/states.tsx';
import type { ViewerProps } from '../../../state/preview-tabs/viewer.ts';
import { ImageCard } from '../../markdown/ImageCard.tsx';
import { Notice } from './notices.tsx';
import styles from './viewers.module.css';

export function ImagePreview({ tab: { content, title, metadata = {} } }: ViewerProps) {
  const { t } = useTranslation();
  const { fileRef, file_path, workspace } = metadata;
  /** Empty when reading failed. A restored tab has no content of its own. */
  const [loaded, setLoaded] = useState<string>();
  // Holds the address that failed, not a flag, so a different address is tried afresh.
  const [broken, setBroken] = useState<string>();

  useEffect(() => {
    if (content) return;
    // Cleared when the source changes or the view goes, so a late answer cannot replace a newer
    // image.
    let isWanted = true;
    void readImage({ fileRef, file_path, workspace })
      .catch((error: unknown) => console.error('[ImagePreview] Failed to load image:', error))
      .then((address) => isWanted && setLoaded(address ?? ''));
    return () => {
      isWanted = false;
    };
  }, [content, fileRef, file_path, workspace]);

  // Undefined means still reading, and an empty string means that reading failed.
  const src = content || loaded;
  if (src === undefined) return <LoadingState text={t('common.loading')} />;
  if (!src || src === broken) {
    return (
      <Notice icon={ImageOff} title={t('messages.imageLoadFailed')}>
        {file_path && <p dir="ltr">{file_path}</p>}
      </Notice>
    );
  }
  return (
    <div className={styles.picture}>
      <ImageCard
        src={src}
        source={fileRef ? undefined : file_path}
        alt={metadata.file_name || title}
        onError={() => setBroken(src)}
      />
    </div>
  );
}

async function readImage({ fileRef, file_path, workspace }: PreviewTabMetadata): Promise<string> {
  // The reference takes precedence; `file_path` is used only without one.
  const address = fileRef
    ? await ipcBridge.fs.readContent.invoke({ file: fileRef, encoding: 'dataurl' })
    : file_path && (await ipcBridge.fs.getImageBase64.invoke({ path: file_path, workspace }));
  // An empty answer becomes an error too, which the effect logs and turns into an empty address.
  if (!address) throw new Error('Image file not found');
  return address;
}
