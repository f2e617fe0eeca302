import type { QueuedCommand } from '../queue-state.ts';
import type { ConversationCommandQueue } from '../use-command-queue.ts';

export interface CommandQueuePanelProps {
  queue: ConversationCommandQueue;
  onEdit(item: QueuedCommand): void;
  onSendNow(item: QueuedCommand): void;
}
