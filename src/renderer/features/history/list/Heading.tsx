/*
 * Draws the headings of the history: a plain label for a section, and a folder row with its own
 * actions for a project. Whether a heading is open comes in with the row, and a click goes to
 * toggleHeading, which stores the opposite; no heading keeps that state itself. While closed, a
 * heading is given its conversations to draw a mark for what is hidden under it.
 */
import { clsx } from 'clsx';
import { Archive, ChevronRight, Folder, FolderOpen, SquarePen } from 'lucide-react';
import { memo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import item from '../../../base/widgets/SiderItem.module.css';
import { useHistoryControls } from './context.ts';
import { toggleHeading } from './folding.ts';
import { HiddenMark } from './mark.tsx';
import styles from './Row.module.css';
import { RowMenu } from './RowMenu.tsx';
import type { HeadingRow } from './rows.ts';

/**
 * The type parameter lets ProjectHeader demand a project's row, while Heading accepts both kinds.
 */
interface HeadingProps<Row = HeadingRow> {
  row: Row;
  tabIndex: number;
}

/** A section's label or a project's header. Either folds what stands under it. */
export const Heading = memo(function Heading({ row, tabIndex }: HeadingProps) {
  // Called ahead of the branch, so that the order of hooks stays the same if the kind of row
  // changes.
  const { t } = useTranslation();
  if (row.kind === 'project') return <ProjectHeader row={row} tabIndex={tabIndex} />;
  return (
    <button
      type="button"
      className={styles.label}
      tabIndex={tabIndex}
      aria-expanded={row.isOpen}
      onClick={() => toggleHeading(row)}
    >
      {t(`conversation.history.${row.section}Section`)}
      <ChevronRight size={12} className={styles.arrow} aria-hidden />
      {!row.isOpen && <HiddenMark conversations={row.conversations} />}
    </button>
  );
});

/**
 * A component of its own because it needs hooks that a section's label does without. The narrowed
 * type is what makes row.group available.
 */
function ProjectHeader({ row, tabIndex }: HeadingProps<Extract<HeadingRow, { kind: 'project' }>>) {
  const { t } = useTranslation();
  const { startChatIn, askToArchive } = useHistoryControls();
  // On mobile the button for a new chat gets the class that keeps it shown; RowMenu makes the same
  // check for its own button.
  const isMobile = useIsMobile();
  // Only the menu's state is local, so it is lost when the row scrolls out of the virtual list and
  // is removed.
  const [isMenuOpen, setMenuOpen] = useState(false);
  const { group, isOpen } = row;
  const Icon = isOpen ? FolderOpen : Folder;

  return (
    <div className={item.row}>
      <button
        type="button"
        className={item.open}
        tabIndex={tabIndex}
        aria-expanded={isOpen}
        onClick={() => toggleHeading(row)}
      >
        <span className={item.icon}>
          <Icon aria-hidden />
        </span>
        <EllipsisText title={group.workspace} onPointerEnter={undefined}>
          {group.display_name}
        </EllipsisText>
        {!isOpen && <HiddenMark conversations={group.conversations} />}
      </button>
      <IconButton
        size="small"
        icon={SquarePen}
        label={t('conversation.history.newConversationInProject')}
        className={clsx(item.menu, isMobile && item.shown)}
        tabIndex={tabIndex}
        onClick={() => startChatIn(group)}
      />
      <RowMenu
        label={t('conversation.history.projectActions')}
        tabIndex={tabIndex}
        isOpen={isMenuOpen}
        onOpenChange={setMenuOpen}
        getItems={() => [
          {
            key: 'archive',
            label: t('conversation.history.archiveProject'),
            icon: <Archive />,
            // Hands over the whole group, with its conversations as well as its path.
            onClick: () => askToArchive(group),
          },
        ]}
      />
    </div>
  );
}
