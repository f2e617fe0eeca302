import { FileText, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import useSWRImmutable from 'swr/immutable';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { FileRef } from '../../../common/records/file.ts';
import { Tooltip } from '../../base/kit/index.ts';
import { formatBytes } from '../../base/language/format.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import styles from './FilePreview.module.css';
import { getDisplayFileName, getExtensionWithDot, IMAGE_EXTENSIONS } from './file-names.ts';
import { getFileRefKey, makeLocalFileRef } from './file-ref.ts';
import { buildFileStreamUrl } from './file-stream.ts';

const IMAGE_PREVIEW_EXTENSIONS = [...IMAGE_EXTENSIONS, '.avif'];
const AUDIO_PLAYER_EXTENSIONS = ['.mp3', '.wav', '.m4a', '.ogg'];
const VIDEO_PLAYER_EXTENSIONS = ['.mp4', '.webm', '.mov', '.m4v'];

const Thumbnail = lazyView(() => import('./preview/Thumbnail.tsx'), 'Thumbnail');

interface Props {
  path: string;
  /** Needed for a file of a project, whose path is relative. */
  file?: FileRef;
  hint?: string;
  /** Without it the chip cannot be removed. */
  onRemove?(): void;
}

/** An attached file: a picture that opens large, a player, or a chip with its name. */
export function FilePreview({ path, file = makeLocalFileRef(path), hint, onRemove }: Props) {
  const { t } = useTranslation();
  const [brokenUrl, setBrokenUrl] = useState<string>();
  const name = getDisplayFileName(path);
  const extension = getExtensionWithDot(name);
  const src = buildFileStreamUrl(file);
  const media = { src, onError: () => setBrokenUrl(src) };
  // What cannot be drawn or played is still a file with a name.
  const isOneOf = (extensions: string[]) => src !== brokenUrl && extensions.includes(extension);
  const Player = isOneOf(AUDIO_PLAYER_EXTENSIONS) ? 'audio' : isOneOf(VIDEO_PLAYER_EXTENSIONS) ? 'video' : undefined;

  function renderBody() {
    if (Player) {
      return (
        <>
          <Player className={styles.player} controls preload="metadata" aria-label={name} {...media} />
          <EllipsisText className={styles.caption} dir="ltr">
            {name}
          </EllipsisText>
        </>
      );
    }
    if (!isOneOf(IMAGE_PREVIEW_EXTENSIONS)) return <FileChip file={file} name={name} />;
    return (
      <div className={styles.thumbnail} title={hint ? undefined : name}>
        <LazyBoundary isSmall>
          <Thumbnail key={src} name={name} file={file} onError={media.onError} />
        </LazyBoundary>
      </div>
    );
  }

  return (
    <Tooltip title={Player ? undefined : hint}>
      <div className={styles.attachment} data-testid="file-preview">
        {renderBody()}
        {onRemove && (
          <button
            type="button"
            className={styles.remove}
            aria-label={`${t('common.remove')} ${name}`}
            onClick={onRemove}
          >
            <X size={10} strokeWidth={2.5} aria-hidden />
          </button>
        )}
      </div>
    </Tooltip>
  );
}

function FileChip({ file, name }: { file: FileRef; name: string }) {
  const { i18n } = useTranslation();
  const { data: metadata } = useSWRImmutable(
    ['file-metadata', getFileRefKey(file)],
    () => ipcBridge.fs.getContentMetadata.invoke({ file }),
    { shouldRetryOnError: false },
  );
  const details = [
    getExtensionWithDot(name).slice(1).toUpperCase(),
    metadata && formatBytes(metadata.size, i18n.language),
  ];
  return (
    <div className={styles.chip}>
      <span className={styles.icon}>
        <FileText size={18} aria-hidden />
      </span>
      <span className={styles.words} dir="ltr">
        <EllipsisText>{name}</EllipsisText>
        <span className={styles.details}>{details.filter(Boolean).join(': ')}</span>
      </span>
    </div>
  );
}
