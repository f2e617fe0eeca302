import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { SessionRateLimit } from '../../../common/records/conversation.ts';

const CROSS_SESSION_WARNING_INTERVAL_MS = 60_000;

export interface LoopWarning {
  /** The same for every warning about this pair, so that a later one replaces the one shown. */
  id: string;
  from: string;
  to: string;
  conversationIds: string[];
}

/** Turns the backend's notices about this user's conversations into at most one warning a minute for each pair. */
export function createLoopGuard() {
  const warnedAtMs = new Map<string, number>();
  return (event: SessionRateLimit, userId: string | undefined): LoopWarning | undefined => {
    if (!userId || event.user_id !== userId) return undefined;
    const conversationIds = [event.from_conversation_id, event.to_conversation_id];
    const pair = conversationIds.join('->');
    const lastMs = warnedAtMs.get(pair);
    if (lastMs !== undefined && Date.now() - lastMs < CROSS_SESSION_WARNING_INTERVAL_MS) return undefined;
    warnedAtMs.set(pair, Date.now());
    return {
      id: `cross-session-rate-limited-${pair}`,
      from: event.from_name || event.from_conversation_id,
      to: event.to_name || event.to_conversation_id,
      conversationIds,
    };
  };
}

/** The backend is asked for the turn, since a looping conversation is seldom open in this window. */
export async function stopRunningTurn(id: string): Promise<void> {
  const turn_id = (await ipcBridge.conversation.get.invoke({ id })).runtime?.turn_id;
  if (turn_id) await ipcBridge.conversation.stop.invoke({ conversation_id: id, turn_id });
}
