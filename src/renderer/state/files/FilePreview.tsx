import { FileText, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import useSWRImmutable from 'swr/immutable';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { FileRef } from '../../../common/records/file.ts';
import { Tooltip } from '../../base/kit/index.ts';
import { formatBytes } from '../../base/language/format.ts';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import styles from './FilePreview.module.css';
import { getDisplayFileName, getExtensionWithDot, IMAGE_EXTENSIONS } from './file-names.ts';
import { getFileRefKey, makeLocalFileRef } from './file-ref.ts';
import { buildFileStreamUrl } from './file-stream.ts';

interface Props {
  path: string;
  /** Needed for a file of a project, whose path is relative. */
  file?: FileRef;
  hint?: string;
  /** Without it the chip cannot be removed. */
  onRemove?(): void;
}

/** The chip of an attached file. */
export function FilePreview({ path, file = makeLocalFileRef(path), hint, onRemove }: Props) {
  const { t, i18n } = useTranslation();
  const { data: metadata } = useSWRImmutable(
    ['file-metadata', getFileRefKey(file)],
    () => ipcBridge.fs.getContentMetadata.invoke({ file }),
    {
      shouldRetryOnError: false,
    },
  );
  const [isBroken, setBroken] = useState(false);
  const name = getDisplayFileName(path);
  const extension = getExtensionWithDot(name);
  const details = [extension.slice(1).toUpperCase(), metadata && formatBytes(metadata.size, i18n.language)];

  return (
    <Tooltip title={hint}>
      <div className={styles.chip}>
        <span className={styles.picture}>
          {IMAGE_EXTENSIONS.includes(extension) && !isBroken ? (
            <img src={buildFileStreamUrl(file)} alt="" onError={() => setBroken(true)} />
          ) : (
            <FileText size={18} aria-hidden />
          )}
        </span>
        <span className={styles.words} dir="ltr">
          <EllipsisText>{name}</EllipsisText>
          <span className={styles.details}>{details.filter(Boolean).join(': ')}</span>
        </span>
        {onRemove && <IconButton icon={X} size="small" label={`${t('common.remove')} ${name}`} onClick={onRemove} />}
      </div>
    </Tooltip>
  );
}
