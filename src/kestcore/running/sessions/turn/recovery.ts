import type { SessionContext } from '../context.ts';
import { endUnfinished, toErrorTip } from '../transcript/row-changes.ts';
import { createRowWriter } from '../transcript/row-writer.ts';
import { INTERRUPTED } from './outcome.ts';

/** Closes the turns that were running when the backend was killed. Their text so far is already stored. */
export function markInterruptedTurns(context: Pick<SessionContext, 'messages' | 'sendFrame' | 'store'>): void {
  const { store, messages } = context;
  for (const { conversation_id: conversationId, turn_id: turnId } of store.listOpenTurns()) {
    for (const row of messages.listTurn(conversationId, turnId)) {
      const change = endUnfinished(row);
      if (change) messages.update(conversationId, row.id, change);
    }
    const tip = { id: `${turnId}:interrupted`, type: 'tips', content: toErrorTip(INTERRUPTED) };
    // This very repair may have been cut off before.
    if (!messages.find(conversationId, tip.id)) createRowWriter(context, conversationId, turnId).insert(tip);
    store.closeTurn(conversationId);
  }
}
