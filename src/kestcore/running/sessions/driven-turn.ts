import { withoutThoughts } from '../../../common/think-blocks.ts';
import { isRecord } from '../../../common/values.ts';
import { isTurnRunning } from '../../base/errors.ts';
import { untilAborted } from '../../base/waiting.ts';
import type { MessageService } from '../../data/messages/service.ts';
import type { Draft, SessionService, TurnEnd } from './service.ts';

const MAX_REPLY_ROWS = 200;

interface DriveOptions {
  /** Ends the waiting, not the turn. */
  signal: AbortSignal;
  /** Another turn goes first. */
  onWaiting?(): void;
  onBegin?(turn: { turnId: string; messageId: string }): void;
  /** The user has refused a step and said what to do instead, which is done in this turn. */
  onCorrected?(turnId: string): void;
}

/** Sends a message as soon as the conversation is free, and resolves at the end of its turn or the last correction. */
export async function driveTurn(
  sessions: Pick<SessionService, 'send' | 'onTurnEnded'>,
  conversationId: string,
  draft: Draft,
  { signal, onWaiting, onBegin, onCorrected }: DriveOptions,
): Promise<TurnEnd> {
  for (;;) {
    signal.throwIfAborted();
    const ends: TurnEnd[] = [];
    let heard = Promise.withResolvers<void>();
    using listening = new DisposableStack();
    listening.defer(
      sessions.onTurnEnded((end) => {
        if (end.conversationId !== conversationId) return;
        ends.push(end);
        heard.resolve();
        heard = Promise.withResolvers();
      }),
    );

    const sent = await sessions.send(conversationId, draft).catch((error: unknown) => {
      if (!isTurnRunning(error)) throw error;
    });
    if (sent) onBegin?.({ turnId: sent.turn_id, messageId: sent.msg_id });
    else onWaiting?.();
    // A refused message waits for the end of any turn, and is tried again.
    let awaitedId = sent?.turn_id;
    const findEnd = () => ends.find(({ turnId }) => !awaitedId || turnId === awaitedId);
    for (let end = findEnd(); awaitedId || !end; end = findEnd()) {
      if (!end) await untilAborted(heard.promise, signal);
      else if (end.outcome.state !== 'stopped' || !end.nextTurnId) return end;
      else {
        awaitedId = end.nextTurnId;
        onCorrected?.(awaitedId);
      }
    }
  }
}

/** What the agent said in one turn. */
export function readReply(messages: Pick<MessageService, 'listOfType'>, conversationId: string, turnId: string) {
  return messages
    .listOfType(conversationId, 'text', MAX_REPLY_ROWS)
    .filter((row) => row.backend_turn_id === turnId && row.position !== 'right' && !row.hidden)
    .map(({ content }) => (isRecord(content) ? withoutThoughts(String(content.content)).trim() : ''))
    .filter(Boolean)
    .join('\n\n');
}
