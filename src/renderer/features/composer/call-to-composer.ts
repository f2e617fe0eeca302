import { useCallback } from 'react';
import { eventBus } from '../../state/events/event-bus.ts';

/** For the `TextFocusContext` of what stands outside a conversation's composer: its caret goes to the text's end. */
export function useCallToComposer(conversationId: string): () => void {
  return useCallback(() => eventBus.emit('sendbox.focus', conversationId), [conversationId]);
}
