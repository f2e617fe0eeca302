import { useEffect, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { FileRef } from '../../../../common/records/file.ts';
import { Image } from '../../../base/kit/index.ts';
import { VIEWER_OPTIONS } from '../../../base/widgets/viewer-actions.tsx';
import { buildFileStreamUrl, buildThumbnailUrl } from '../file-stream.ts';

const SIZE_PX = 100;
const IMAGE_PREVIEW_RETRY_LIMIT = 5;
const IMAGE_PREVIEW_RETRY_DELAY_MS = 800;

/**
 * Opens the viewer on a click. The viewer is large, and so this is loaded with the first picture. Another file needs
 * another key.
 */
export function Thumbnail(props: { name: string; file: FileRef; onError(): void }) {
  const { name, onError } = props;
  const [file] = useState(props.file);
  const [isReady, setReady] = useState(false);
  useEffect(() => awaitPicture(file, () => setReady(true)), [file]);
  if (!isReady) return null;
  const whole = buildFileStreamUrl(file);
  return (
    <Image
      src={buildThumbnailUrl(file)}
      alt={name}
      width={SIZE_PX}
      height={SIZE_PX}
      preview={{ ...VIEWER_OPTIONS, src: whole }}
      data-whole={whole}
      onError={onError}
    />
  );
}

/** A picture may be named before it is written, and so is asked for several times. Gives the function that ends it. */
function awaitPicture(file: FileRef, show: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isEnded = false;

  function ask(retriesLeft: number): void {
    ipcBridge.fs.getContentMetadata.invoke({ file }).then(show, (error: unknown) => {
      if (isEnded) return;
      if (retriesLeft > 0) {
        timer = setTimeout(ask, IMAGE_PREVIEW_RETRY_DELAY_MS, retriesLeft - 1);
      } else {
        console.error('[FilePreview] Failed to load image:', { file, error });
        show();
      }
    });
  }

  ask(IMAGE_PREVIEW_RETRY_LIMIT);
  return () => {
    isEnded = true;
    clearTimeout(timer);
  };
}
