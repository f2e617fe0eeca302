type PrefillHandler = (prompt: string) => void;

const handlers = new Map<string, PrefillHandler>();
let parked: { conversationId: string; prompt: string } | undefined;

/** Puts a prompt into a conversation's composer: at once when it is open, else when it opens next. */
export function requestSendBoxPrefill(conversationId: string, prompt: string): void {
  if (!conversationId || !prompt) return;
  const handler = handlers.get(conversationId);
  parked = handler ? undefined : { conversationId, prompt };
  handler?.(prompt);
}

/** For the composer. */
export function receiveSendBoxPrefills(conversationId: string, handler: PrefillHandler): () => void {
  handlers.set(conversationId, handler);
  if (parked?.conversationId === conversationId) requestSendBoxPrefill(conversationId, parked.prompt);
  return () => {
    if (handlers.get(conversationId) === handler) handlers.delete(conversationId);
  };
}
