import { FileQuestion, FileWarning, FileX, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { formatBytes } from '../../../base/language/format.ts';
import type { ViewerProps } from '../../../state/preview-tabs/viewer.ts';
import { formatSizeBeyondThreshold } from '../panel/tab-rules.ts';
import styles from './viewers.module.css';

/** In the place of a file that can't be shown. */
export function Notice({ icon: Icon, title, children }: { icon: LucideIcon; title: string; children?: ReactNode }) {
  return (
    <div className={styles.notice} role="status">
      <Icon size={24} aria-hidden />
      <h3>{title}</h3>
      {children}
    </div>
  );
}

export function MissingFileView({ tab }: ViewerProps) {
  const { t } = useTranslation();
  const path = tab.metadata?.file_path;
  return (
    <Notice icon={FileX} title={t('preview.missingFile.title')}>
      <p dir="auto">{path || t('preview.errors.missingFilePath')}</p>
      {path && (
        <a href={toFileUrl(path)} target="_blank" rel="noreferrer">
          {t('preview.missingFile.openInNewTab')}
        </a>
      )}
    </Notice>
  );
}

export function TooLargeView({ tab }: ViewerProps) {
  const { t, i18n } = useTranslation();
  const { sizeBytes = 0, thresholdBytes = 0 } = tab.metadata ?? {};
  const format = (bytes: number, fractionDigits: number) => formatBytes(bytes, i18n.language, fractionDigits);
  const size = formatSizeBeyondThreshold(sizeBytes, thresholdBytes, format);
  return (
    <Notice icon={FileWarning} title={t('preview.oversized.title')}>
      <p>{t('preview.oversized.detail', { size, threshold: format(thresholdBytes, 2) })}</p>
    </Notice>
  );
}

export function UnsupportedView({ tab }: ViewerProps) {
  const { t } = useTranslation();
  return (
    <Notice icon={FileQuestion} title={t('preview.unsupported.title')}>
      <p>{t('preview.unsupported.detail', { format: tab.metadata?.language?.toUpperCase() ?? '' })}</p>
    </Notice>
  );
}

function toFileUrl(path: string): string {
  const encoded = encodeURI(path.replaceAll('\\', '/').toWellFormed()).replace(/[?#]/g, encodeURIComponent);
  return `file://${/^[a-z]:/i.test(path) ? '/' : ''}${encoded}`;
}
