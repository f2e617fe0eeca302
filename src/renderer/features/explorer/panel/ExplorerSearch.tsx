/*
 * Puts a search field above the explorer panel and swaps the panel's content for hits while a
 * search is on. The typed text feeds useWorkspaceSearch; as long as that returns a view, the
 * children are hidden and a list of hits or a note takes their place. Activating a hit reveals it
 * through the parent and resets the field, which brings the children back.
 */
import { MessageSquarePlus } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toExplorerKey } from '../../../../common/explorer-keys.ts';
import type { ExplorerFileRef, WorkspaceSearchHit } from '../../../../common/records/explorer.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { KestSearchInput } from '../../../base/widgets/KestSearchInput.tsx';
import { TreeList } from '../../../base/widgets/TreeList.tsx';
import { useWorkspaceSearch } from '../../../state/explorer/search.ts';
import { formatExplorerPathLabel } from '../../../state/projects/project-record.ts';
import { FileTypeIcon } from '../icons/FileTypeIcon.tsx';
import styles from './panel.module.css';

interface ExplorerSearchProps {
  roots: ExplorerFileRef[];
  /**
   * Passed to the path label of each hit.
   */
  peNames: Record<string, string>;
  onRevealHit(hit: WorkspaceSearchHit): void;
  /**
   * Without it the hits have no add button.
   */
  onAddHit?(hit: WorkspaceSearchHit): void;
  /** Hidden, not unmounted, while hits are shown. */
  children: ReactNode;
}

export function ExplorerSearch({ roots, peNames, onRevealHit, onAddHit, children }: ExplorerSearchProps) {
  const { t } = useTranslation();
  const [text, setText] = useState('');
  // Text of nothing but spaces counts as no search. Other text is passed on as typed, with its
  // outer spaces.
  const view = useWorkspaceSearch('panel', roots, text.trim() ? text : undefined);
  const placeholder = t('conversation.explorer.search.placeholder');
  // Names the note to show when a view has no hits: a running search says 'searching', a finished
  // one 'empty'. As soon as there is a hit this is false and the list stands alone.
  const emptyKey =
    view?.hits.length === 0 && { searching: 'searching', done: 'empty', idle: '', error: '' }[view.status];

  return (
    <>
      <KestSearchInput className={styles.search} value={text} onChange={setText} placeholder={placeholder} />
      <div className={styles.body} hidden={view !== undefined}>
        {children}
      </div>
      {emptyKey && (
        <p className={styles.note} role="status">
          {t(`conversation.explorer.search.${emptyKey}`)}
        </p>
      )}
      {view && view.hits.length > 0 && (
        <TreeList
          label={placeholder}
          rows={view.hits.map((hit) => ({ hit, key: toExplorerKey(hit), depth: 0 }))}
          getRowProps={({ hit }) => ({ title: hit.relative_path })}
          onActivate={({ hit }) => {
            // The parent is told first; the hit comes from the row, so resetting the text does not
            // affect it.
            onRevealHit(hit);
            setText('');
          }}
          renderRow={({ hit }) => (
            <>
              <FileTypeIcon name={hit.name} isFile />
              <EllipsisText dir="ltr">{hit.name}</EllipsisText>
              <span dir="ltr" className={styles.path}>
                {formatExplorerPathLabel(hit.pe_id, hit.relative_path, peNames)}
              </span>
            </>
          )}
          renderActions={({ hit }) =>
            onAddHit && (
              <IconButton
                icon={MessageSquarePlus}
                size="small"
                label={t('conversation.explorer.contextMenu.addToChat')}
                onClick={() => onAddHit(hit)}
              />
            )
          }
        />
      )}
      {view?.limitReached && (
        <p className={styles.note}>{t('conversation.explorer.search.limitReached', { count: view.total })}</p>
      )}
    </>
  );
}
