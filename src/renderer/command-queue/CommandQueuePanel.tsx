/*
 * Mounts the queue's box only while the queue holds items, and passes all props on to it.
 */
import { Suspense } from 'react';
import { lazyView } from '../utils/lazy-view.ts';
import type { QueuedCommand } from './queue-state.ts';
import type { ConversationCommandQueue } from './use-command-queue.ts';

export interface CommandQueuePanelProps {
  queue: ConversationCommandQueue;
  onEdit(item: QueuedCommand): void;
  onSendNow(item: QueuedCommand): void;
}

/**
 * The import sits in a function so that the box can load on demand; `Suspense` has no fallback and
 * draws nothing meanwhile.
 */
const DraftBox = lazyView(() => import('./panel/DraftBox.tsx'), 'DraftBox');

/** The "Draft box" above the composer; nothing while the queue is empty. */
export function CommandQueuePanel(props: CommandQueuePanelProps) {
  return <Suspense>{props.queue.items.length > 0 && <DraftBox {...props} />}</Suspense>;
}
