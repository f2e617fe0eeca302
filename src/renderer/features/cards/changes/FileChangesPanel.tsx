import { clsx } from 'clsx';
import { ExternalLink, FileDiff, Files } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import card from '../parts/card.module.css';
import { Disclosure } from '../parts/Disclosure.tsx';
import { useOpenFile } from '../parts/use-open-file.ts';
import { useUnfolded } from '../parts/use-unfolded.ts';
import styles from './changes.module.css';
import { DiffView } from './DiffView.tsx';
import type { FileDiffItem } from './unified-diff.ts';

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
  const openFile = useOpenFile();
  const counts = (
    <span className={styles.counts} dir="ltr">
      {insertions > 0 && <span className={styles.insertions}>+{insertions}</span>}
      {deletions > 0 && <span className={styles.deletions}>-{deletions}</span>}
    </span>
  );
  return (
    <div>
      <div className={clsx(card.line, styles.file)}>
        <div className={card.grow}>
          <Disclosure
            title={fullPath}
            icon={<FileDiff size={14} aria-hidden />}
            suffix={counts}
            disabled={insertions + deletions === 0}
            isOpen={isOpen}
            onToggle={setOpen}
            onInspect={onInspect}
          >
            <bdi className={styles.name}>{file_name}</bdi>
          </Disclosure>
        </div>
        <IconButton
          size="small"
          icon={ExternalLink}
          label={t('preview.openInSystemApp')}
          onClick={() => openFile(fullPath)}
        />
      </div>
      {isOpen && <DiffView lines={lines} />}
    </div>
  );
}
