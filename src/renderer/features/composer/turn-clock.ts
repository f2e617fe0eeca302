/** Kept outside the views, so that the time of a running turn goes on counting when its chat is opened again. */
const startTimes = new Map<string, number>();

export function getConversationTurnStartedAt(conversationId: string, now = Date.now()): number {
  const startedAt = startTimes.get(conversationId) ?? now;
  startTimes.set(conversationId, startedAt);
  return startedAt;
}

export function clearConversationTurnClock(conversationId: string): void {
  startTimes.delete(conversationId);
}
