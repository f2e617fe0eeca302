import { useSortable } from '@dnd-kit/sortable';
import { clsx } from 'clsx';
import { ArrowUp, CornerDownRight, GripVertical, Pencil, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useArmed } from '../../../base/react/armed.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import type { QueuedCommand } from '../queue-state.ts';
import styles from './QueuedCommandCard.module.css';

interface Props {
  item: QueuedCommand;
  /** Changes whenever the card may have moved: the list grows upwards, and scrolls when it is long. */
  place: string;
  /** The whole card is then the handle. */
  isMobile: boolean;
  onSendNow(item: QueuedCommand): void;
  onEdit(item: QueuedCommand): void;
  onRemove(id: string): void;
}

export function QueuedCommandCard({ item, place, isMobile, onSendNow, onEdit, onRemove }: Props) {
  const { t } = useTranslation(undefined, { keyPrefix: 'conversation.commandQueue' });
  const { attributes, listeners, transform, transition, isDragging, setNodeRef, setActivatorNodeRef } = useSortable({
    id: item.id,
  });
  const preview = item.input.replace(/\s+/g, ' ').trim();
  const arm = useArmed(place);
  const action = { size: 'small', className: styles.action } as const;

  return (
    <li
      ref={setNodeRef}
      aria-label={preview}
      className={clsx(styles.card, isDragging && styles.dragged)}
      style={{ transform: transform ? `translateY(${transform.y}px)` : undefined, transition }}
      {...(isMobile && listeners)}
    >
      <button
        ref={setActivatorNodeRef}
        type="button"
        aria-label={t('reorder')}
        className={styles.handle}
        {...attributes}
        {...(!isMobile && listeners)}
      >
        <CornerDownRight size={14} className={styles.mark} aria-hidden />
        <GripVertical size={14} className={styles.grip} aria-hidden />
      </button>
      <EllipsisText dir="auto">{preview}</EllipsisText>
      {item.files.length > 0 && <span className={styles.files}>{t('files', { count: item.files.length })}</span>}
      <span className={styles.actions}>
        <IconButton {...action} icon={ArrowUp} label={t('sendNow')} {...arm(() => onSendNow(item))} />
        <IconButton {...action} icon={Pencil} label={t('edit')} {...arm(() => onEdit(item))} />
        <IconButton {...action} icon={Trash2} isDanger label={t('remove')} {...arm(() => onRemove(item.id))} />
      </span>
    </li>
  );
}
