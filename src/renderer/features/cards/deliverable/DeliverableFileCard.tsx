import { clsx } from 'clsx';
import { File, FileArchive, FileCode, FileSpreadsheet, FileText, Presentation } from 'lucide-react';
import type { PropsWithChildren } from 'react';
import { useTranslation } from 'react-i18next';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { TEXT_EXTENSIONS } from '../../../state/files/file-names.ts';
import card from '../parts/card.module.css';
import { Label } from '../parts/marks.tsx';
import styles from './deliverable.module.css';
import { artifactFileExtension } from './versions.ts';

const ICONS = [
  { extensions: /^([ct]sv|xls[xm]?|ods)$/, icon: FileSpreadsheet },
  { extensions: /^(pdf|docx?|odt|md|txt)$/, icon: FileText },
  { extensions: /^(pptx?|odp)$/, icon: Presentation },
  { extensions: /^(zip|7z|rar|tar|t?gz|bz2|xz)$/, icon: FileArchive },
];

type DeliverableFileCardProps = PropsWithChildren<{
  title: string;
  fileName?: string;
  status?: string;
  onOpen?(): void;
}>;

/** The children are the actions. */
export function DeliverableFileCard({ title, fileName = '', status, onOpen, children }: DeliverableFileCardProps) {
  const { t } = useTranslation();
  const extension = artifactFileExtension(fileName);
  const otherIcon = TEXT_EXTENSIONS.includes(`.${extension}`) ? FileCode : File;
  const Icon = ICONS.find(({ extensions }) => extensions.test(extension))?.icon ?? otherIcon;
  return (
    <div className={clsx(card.frame, card.line, styles.file)} data-testid="deliverable-file-card">
      {onOpen && (
        <button
          type="button"
          className={styles.opener}
          aria-label={`${t('conversation.workspace.contextMenu.open')} ${title}`}
          onClick={onOpen}
        />
      )}
      <span className={styles.icon}>
        <Icon size={20} aria-hidden />
      </span>
      <div className={card.grow}>
        <p className={card.line}>
          <EllipsisText className={styles.title} dir="auto">
            {title}
          </EllipsisText>
          <Label>{extension.toUpperCase() || t('common.file')}</Label>
        </p>
        {fileName && fileName !== title && (
          <p className={clsx(card.caption, styles.name)}>
            <EllipsisText dir="ltr">{fileName}</EllipsisText>
          </p>
        )}
        {status && (
          <p className={card.caption} role="status">
            {status}
          </p>
        )}
      </div>
      <div className={clsx(card.line, styles.tools)}>{children}</div>
    </div>
  );
}
