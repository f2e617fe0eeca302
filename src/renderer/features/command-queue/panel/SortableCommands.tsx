import {
  closestCenter,
  DndContext,
  type DragEndEvent,
  KeyboardSensor,
  type Modifier,
  MouseSensor,
  TouchSensor,
  useSensor,
  useSensors,
} from '@dnd-kit/core';
import { SortableContext, sortableKeyboardCoordinates, verticalListSortingStrategy } from '@dnd-kit/sortable';
import { clsx } from 'clsx';
import { useEffect } from 'react';
import type { CommandQueuePanelProps } from './props.ts';
import styles from './QueuedCommandCard.module.css';
import { QueuedCommandCard } from './QueuedCommandCard.tsx';

const MOUSE = { activationConstraint: { distance: 8 } };
const TOUCH = { activationConstraint: { delay: 200, tolerance: 6 } };
const KEYBOARD = { coordinateGetter: sortableKeyboardCoordinates };

const keepInList: Modifier = ({ transform, draggingNodeRect: card, containerNodeRect: list }) => {
  const y =
    card && list ? Math.min(Math.max(transform.y, list.top - card.top), list.bottom - card.bottom) : transform.y;
  return { ...transform, x: 0, y };
};
const MODIFIERS = [keepInList];

export function SortableCommands({
  queue,
  onEdit,
  onSendNow,
  isMobile,
}: CommandQueuePanelProps & { isMobile: boolean }) {
  const { items, lockInteraction, unlockInteraction } = queue;
  const sensors = useSensors(
    useSensor(MouseSensor, MOUSE),
    useSensor(TouchSensor, TOUCH),
    useSensor(KeyboardSensor, KEYBOARD),
  );

  // Leaving the page in the middle of a drag must not hold the queue for ever.
  useEffect(() => unlockInteraction, [unlockInteraction]);

  function drop({ active, over }: DragEndEvent): void {
    if (over && over.id !== active.id) queue.reorder(String(active.id), String(over.id));
    unlockInteraction();
  }

  return (
    <DndContext
      sensors={sensors}
      modifiers={MODIFIERS}
      collisionDetection={closestCenter}
      onDragStart={lockInteraction}
      onDragEnd={drop}
      onDragCancel={unlockInteraction}
    >
      <SortableContext items={items} strategy={verticalListSortingStrategy}>
        <ol className={clsx(styles.list, isMobile && styles.mobile)}>
          {items.map((item, index) => (
            <QueuedCommandCard
              key={item.id}
              item={item}
              place={`${index} of ${items.length}`}
              isMobile={isMobile}
              onSendNow={onSendNow}
              onEdit={onEdit}
              onRemove={queue.remove}
            />
          ))}
        </ol>
      </SortableContext>
    </DndContext>
  );
}
