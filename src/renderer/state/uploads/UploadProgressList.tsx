import { X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import styles from './UploadProgressList.module.css';
import { abortUpload, getOverallPercent, type UploadSource, useUploadItems } from './upload-tracker.ts';

export function UploadProgressList({
  source,
  conversationId,
}: {
  source: UploadSource;
  conversationId: string | null;
}) {
  const { t } = useTranslation();
  const items = useUploadItems(source, conversationId);
  if (items.length === 0) return null;
  const title = t('common.fileAttach.uploading', { count: items.length });
  const overall = getOverallPercent(items);

  return (
    <div className={styles.list}>
      <div className={styles.line}>
        <span className={styles.name}>{title}</span>
        <span>{`${overall}%`}</span>
      </div>
      <div className={styles.track} role="progressbar" aria-label={title} aria-valuenow={overall}>
        <div className={styles.bar} style={{ inlineSize: `${overall}%` }} />
      </div>
      {items.map(({ id, name, percent }) => (
        <div key={id} className={styles.line}>
          <EllipsisText className={styles.name}>{name}</EllipsisText>
          <span>{`${percent}%`}</span>
          <IconButton
            icon={X}
            size="small"
            label={t('common.fileAttach.cancelUpload')}
            onClick={() => abortUpload(id)}
          />
        </div>
      ))}
    </div>
  );
}
