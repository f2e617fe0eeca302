import { clsx } from 'clsx';
import { Eye, FileDiff, Files } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { ToolbarButton } from '../../../base/widgets/toolbar.tsx';
import { DiffCounts, DiffView } from '../../diff/DiffView.tsx';
import type { FileDiffItem } from '../../diff/unified-diff.ts';
import card from '../parts/card.module.css';
import { Disclosure } from '../parts/Disclosure.tsx';
import { useUnfolded } from '../parts/use-unfolded.ts';
import styles from './changes.module.css';
import { useDiffPreviewHandlers } from './use-diff-preview.ts';

export interface PanelPlace {
  /** Names the panel in its conversation, to keep what is unfolded in it. */
  id: string;
  onInspect?(): void;
}

export function FileChangesPanel({ id, files, onInspect }: PanelPlace & { files: FileDiffItem[] }) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useUnfolded(`changes:${id}`, true);
  if (files.length === 0) return null;
  return (
    <div className={card.frame} data-testid="file-changes">
      {files.length > 1 && (
        <div className={styles.header}>
          <Disclosure icon={<Files size={14} aria-hidden />} isOpen={isOpen} onToggle={setOpen}>
            {t('messages.fileChangesCount', { count: files.length })}
          </Disclosure>
        </div>
      )}
      {isOpen && files.map((file) => <ChangedFile key={file.fullPath} id={id} file={file} onInspect={onInspect} />)}
    </div>
  );
}

function ChangedFile({ id, file, onInspect }: PanelPlace & { file: FileDiffItem }) {
  const { t } = useTranslation();
  const { file_name, fullPath, insertions, deletions, lines } = file;
  const [isOpen, setOpen] = useUnfolded(`changes:${id}:${fullPath}`);
  const { handleFileClick, handleDiffClick } = useDiffPreviewHandlers(file);
  return (
    <div>
      <div className={clsx(card.line, styles.file)}>
        <div className={card.grow}>
          <Disclosure
            title={fullPath}
            icon={<FileDiff size={14} aria-hidden />}
            disabled={insertions + deletions === 0}
            isOpen={isOpen}
            onToggle={setOpen}
            onInspect={onInspect}
          >
            <span className={styles.name}>{file_name}</span>
          </Disclosure>
        </div>
        {insertions + deletions > 0 && (
          <ToolbarButton title={t('preview.openInPanelTooltip')} data-testid="diff-counts" onClick={handleDiffClick}>
            <DiffCounts {...file} />
          </ToolbarButton>
        )}
        <ToolbarButton icon={Eye} onClick={handleFileClick}>
          {t('preview.preview')}
        </ToolbarButton>
      </div>
      {isOpen && <DiffView lines={lines} />}
    </div>
  );
}
