/*
 * Wraps a chat's row so that it can be dragged by a handle, which it builds and passes down to the
 * row.
 */
import { useSortable } from '@dnd-kit/sortable';
import { clsx } from 'clsx';
import { GripVertical } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { ConversationRow, type ConversationRowProps } from './ConversationRow.tsx';
import styles from './Row.module.css';

export function SortablePinnedRow(props: ConversationRowProps) {
  const { t } = useTranslation();
  // The conversation's id identifies the dragged item, and layout changes are not animated.
  const sortable = useSortable({ id: props.conversation.id, animateLayoutChanges: () => false });
  const { transform, transition, isDragging } = sortable;
  // The listeners sit on the handle alone, so pressing the rest of the row still opens the chat.
  // The attributes include aria-roledescription, by which VirtualRows leaves the handle's keys
  // alone.
  const dragHandle = (
    <button
      type="button"
      ref={sortable.setActivatorNodeRef}
      {...sortable.attributes}
      {...sortable.listeners}
      className={styles.handle}
      tabIndex={props.tabIndex}
      aria-label={t('conversation.history.reorderPinned')}
    >
      <GripVertical size={14} aria-hidden />
    </button>
  );
  // Only the vertical shift is applied, so a row cannot leave its column.
  return (
    <div
      ref={sortable.setNodeRef}
      className={clsx(isDragging && styles.dragged)}
      style={{ transform: transform ? `translateY(${transform.y}px)` : undefined, transition }}
    >
      <ConversationRow {...props} dragHandle={dragHandle} />
    </div>
  );
}
