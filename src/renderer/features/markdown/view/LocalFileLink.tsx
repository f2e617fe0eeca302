import { Copy } from 'lucide-react';
import { Children, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { copyText } from '../../../base/platform/clipboard.ts';
import { getLastSegment } from '../../../state/files/file-names.ts';
import { tellCopyFailed } from '../export-text.ts';
import { formatLocationBadge, type LocalFileReference, type OpenLocalFile } from '../file-links.ts';
import { ActionButton, consumeClick } from './ActionButton.tsx';

interface LocalFileLinkProps {
  reference: LocalFileReference;
  children?: ReactNode;
  onOpen?: OpenLocalFile;
}

export function LocalFileLink({ reference, children, onOpen }: LocalFileLinkProps) {
  const { t } = useTranslation();
  const { filePath, line, rawReference } = reference;
  const baseName = getLastSegment(filePath) || filePath;
  const badge = formatLocationBadge(reference);
  const labelText = Children.toArray(children)
    .filter((child) => typeof child !== 'object')
    .join('');
  const content = (
    <>
      <span className="markdown-local-file-label">{children || baseName}</span>
      {badge && <span className="markdown-local-file-badge">{badge}</span>}
    </>
  );

  return (
    <span
      className="markdown-local-file"
      data-local-file-path={filePath}
      data-local-file-line={line}
      title={rawReference}
    >
      {onOpen ? (
        <button
          type="button"
          className="markdown-local-file-link"
          aria-label={`${labelText || baseName} ${badge}`.trim()}
          onClick={consumeClick(() => onOpen(filePath, reference))}
        >
          {content}
        </button>
      ) : (
        <span className="markdown-local-file-link">{content}</span>
      )}
      <ActionButton
        className="markdown-local-file-copy"
        icon={Copy}
        label={t('common.copy')}
        onClick={consumeClick(() => copyText(rawReference).catch(tellCopyFailed))}
      />
    </span>
  );
}
