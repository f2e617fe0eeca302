/*
 * Makes its children an area in which pinned chats can be reordered, passing the ids of the moved
 * chat and its target to movePinned.
 */
import type { ReactNode } from 'react';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { Reorder } from '../../../base/widgets/Reorder.tsx';
import { movePinned } from '../actions/changes.ts';

export function PinnedReorder({ pinned, children }: { pinned: Conversation[]; children: ReactNode }) {
  return (
    <Reorder items={pinned} onMove={(movedId, targetId) => void movePinned(pinned, movedId, targetId)}>
      {children}
    </Reorder>
  );
}
