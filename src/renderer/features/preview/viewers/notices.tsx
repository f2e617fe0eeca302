import { FileQuestion, FileWarning, FileX, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { formatFileSize } from '../../../base/language/format.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import type { ViewerProps } from '../../../state/preview-tabs/viewer.ts';
import { openInSystem } from '../panel/file-actions.ts';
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
      {/* No page may follow a "file:" address, and a visitor's browser is on another machine. */}
      {path && isDesktopApp() && (
        <Button type="link" onClick={() => openInSystem(tab)}>
          {t('preview.missingFile.openInNewTab')}
        </Button>
      )}
    </Notice>
  );
}

export function TooLargeView({ tab }: ViewerProps) {
  const { t, i18n } = useTranslation();
  const { sizeBytes = 0, thresholdBytes = 0 } = tab.metadata ?? {};
  const format = (bytes: number, fractionDigits: number) => formatFileSize(bytes, fractionDigits, i18n.language);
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
