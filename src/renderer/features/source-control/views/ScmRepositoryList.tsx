/*
 * Lists the repositories with their worktrees indented below them and marks the selected one. The
 * rows are computed from the repositories and the collapsed ids in the UI state. Activating a row
 * selects its repository in the source-control store, while toggling changes just the collapsed
 * ids, so folding leaves the selection alone.
 */
import { FolderGit2, GitBranch, GitFork } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ScmRepository } from '../../../../common/records/source-control.ts';
import { toggled } from '../../../base/values/toggled.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { TreeChevron, TreeList } from '../../../base/widgets/TreeList.tsx';
import { scmStore } from '../store/actions.ts';
import { changeScmUi, useScmUiStore } from '../store/ui-state.ts';
import { getRepositoryName, groupRepositoriesWithWorktrees, type RepositoryRow } from './rows.ts';
import styles from './scm.module.css';

const KEYS = 'conversation.explorer.scm';

export function ScmRepositoryList({ repositories, selectedId }: { repositories: ScmRepository[]; selectedId: string }) {
  const { t } = useTranslation();
  const { repoCollapsed } = useScmUiStore();
  // The state holds the closed repositories, so one that was not toggled before starts open.
  const toggle = ({ key }: RepositoryRow) => changeScmUi({ repoCollapsed: toggled(repoCollapsed, key) });

  function renderGlyph(row: RepositoryRow) {
    // `undefined` means that there are no worktrees, `false` that they are hidden. A plain truth
    // test would take the button away from a collapsed repository and leave nothing to click to
    // open it again.
    if (row.isExpanded !== undefined) {
      const label = t(`${KEYS}.${row.isExpanded ? 'collapseWorktrees' : 'expandWorktrees'}`);
      // Kept out of the tab order, since the list offers the same toggle through `onToggle`.
      return (
        <button
          type="button"
          tabIndex={-1}
          className={styles.glyph}
          aria-label={label}
          title={label}
          onClick={() => toggle(row)}
        >
          <TreeChevron isExpanded={row.isExpanded} />
        </button>
      );
    }
    // Reached by worktrees and by repositories without any. Just the worktree has a tooltip, as
    // its icon is the one sign that sets it apart.
    return (
      <span className={styles.glyph} title={row.isWorktree ? t(`${KEYS}.worktree`) : undefined}>
        {row.isWorktree ? <GitFork size={14} aria-hidden /> : <FolderGit2 size={14} aria-hidden />}
      </span>
    );
  }

  // A repository whose head is missing or has no name is shown without a branch.
  return (
    <TreeList
      label={t(`${KEYS}.sections.repositories`)}
      rows={groupRepositoriesWithWorktrees(repositories, repoCollapsed)}
      selectedKey={selectedId}
      indentPx={16}
      onActivate={({ key }) => scmStore.selectRepository(key)}
      onToggle={toggle}
      renderRow={(row) => (
        <>
          {renderGlyph(row)}
          <EllipsisText dir="ltr">{getRepositoryName(row.repository)}</EllipsisText>
          {row.repository.head?.name && (
            <span className={styles.branch}>
              <GitBranch size={12} aria-hidden />
              <EllipsisText dir="ltr">{row.repository.head.name}</EllipsisText>
            </span>
          )}
        </>
      )}
    />
  );
}
