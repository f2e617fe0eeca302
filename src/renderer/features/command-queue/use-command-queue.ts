import { useEffect } from 'react';
import { useStore } from '../../base/react/store.ts';
import { type Executor, getCommandQueue } from './engine/registry.ts';

export type ConversationCommandQueue = ReturnType<typeof useConversationCommandQueue>;

/**
 * The messages that wait for a conversation's agent. The queue reads the runtime view by itself. `onExecute` must
 * reject with the backend's error, and is still called after the chat has closed.
 */
export function useConversationCommandQueue(options: {
  conversation_id: string;
  onExecute: Executor;
  /** A team's verdict, in place of the runtime view. */
  isGateOpen?: boolean;
}) {
  const queue = getCommandQueue(options.conversation_id);
  useEffect(() => queue.setExecutor(options.onExecute), [queue, options.onExecute]);
  useEffect(() => queue.setGate(options.isGateOpen), [queue, options.isGateOpen]);
  useEffect(() => queue.open(), [queue]);
  return { ...useStore(queue.shown), ...queue.operations };
}

/** For whoever leaves a conversation that is gone. */
export function takeQueuedTexts(conversationId: string): string[] {
  const { shown, operations } = getCommandQueue(conversationId);
  const texts = shown.get().items.map(({ input }) => input);
  operations.clear();
  return texts;
}
