/*
 * Puts the history's rows, and what stands above them, into one area for reordering, where a drop
 * hands the pinned list and both ids to movePinned.
 */
import type { ReactNode } from 'react';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { Reorder } from '../../../base/widgets/Reorder.tsx';
import { movePinned } from '../actions/changes.ts';
import type { HistoryRow } from './rows.ts';
import { VirtualRows } from './VirtualRows.tsx';

interface FilledListProps {
  rows: HistoryRow[];
  pinned: Conversation[];
  /**
   * While this is off, VirtualRows draws pinned chats as plain rows without a handle.
   */
  isDragEnabled: boolean;
  /** Stands above the rows. */
  children: ReactNode;
}

export function FilledList({ rows, pinned, isDragEnabled, children }: FilledListProps) {
  return (
    <Reorder items={pinned} onMove={(movedId, targetId) => void movePinned(pinned, movedId, targetId)}>
      {children}
      <VirtualRows rows={rows} isDragEnabled={isDragEnabled} />
    </Reorder>
  );
}
