import {
  closestCenter,
  DndContext,
  type DragEndEvent,
  KeyboardSensor,
  PointerSensor,
  useSensor,
  useSensors,
} from '@dnd-kit/core';
import { SortableContext, sortableKeyboardCoordinates, verticalListSortingStrategy } from '@dnd-kit/sortable';
import type { ReactNode } from 'react';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { movePinned } from '../actions/changes.ts';

/** A shorter movement stays a click. */
const POINTER_OPTIONS = { activationConstraint: { distance: 8 } };
const KEYBOARD_OPTIONS = { coordinateGetter: sortableKeyboardCoordinates };

/** Lets the pinned rows within it be put in order, with the pointer or with Space and the arrow keys. */
export function PinnedReorder({ pinned, children }: { pinned: Conversation[]; children: ReactNode }) {
  const sensors = useSensors(useSensor(PointerSensor, POINTER_OPTIONS), useSensor(KeyboardSensor, KEYBOARD_OPTIONS));

  function drop({ active, over }: DragEndEvent): void {
    if (over) void movePinned(pinned, String(active.id), String(over.id));
  }

  return (
    <DndContext sensors={sensors} collisionDetection={closestCenter} onDragEnd={drop}>
      <SortableContext items={pinned} strategy={verticalListSortingStrategy}>
        {children}
      </SortableContext>
    </DndContext>
  );
}
