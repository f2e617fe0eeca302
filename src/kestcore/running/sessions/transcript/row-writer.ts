import type { ResponseStreamEvent, StreamFrameBody } from '../../../../common/records/stream.ts';
import type { MessageRow, MessageService } from '../../../data/messages/service.ts';
import type { SessionContext } from '../context.ts';

export type NewRow = Pick<MessageRow, 'id' | 'type' | 'content'> & Partial<Pick<MessageRow, 'msg_id' | 'status'>>;

interface WriterParts extends Pick<SessionContext, 'sendFrame'> {
  messages: Pick<MessageService, 'timeOfNext' | 'insert' | 'update' | 'append' | 'settle' | 'find'>;
}

export type RowWriter = ReturnType<typeof createRowWriter>;

/**
 * Puts the envelope of one turn around the agent's rows and frames. With `onWriteFailed` no write throws: some happen in
 * timers, and on a full disk the frames that end the turn must still go out.
 */
export function createRowWriter(
  { messages, sendFrame }: WriterParts,
  conversationId: string,
  turnId: string | undefined,
  onWriteFailed?: (error: unknown) => void,
) {
  let newestRowMs = 0;

  function attempt<Result>(write: () => Result): Result | undefined {
    try {
      return write();
    } catch (error) {
      if (!onWriteFailed) throw error;
      onWriteFailed(error);
      return undefined;
    }
  }

  return {
    insert(row: NewRow): void {
      attempt(() => {
        newestRowMs = messages.timeOfNext(conversationId);
        messages.insert({
          msg_id: row.id,
          conversation_id: conversationId,
          position: row.type === 'tips' ? 'center' : 'left',
          backend_turn_id: turnId,
          created_at: newestRowMs,
          ...row,
        });
      });
    },
    update: (id: string, content: object) => attempt(() => messages.update(conversationId, id, { content })),
    hide: (id: string) => attempt(() => messages.update(conversationId, id, { hidden: true })),
    append: (id: string, piece: string) => attempt(() => messages.append(conversationId, id, piece)),
    settle: () => attempt(() => messages.settle(conversationId)),
    findContent: (id: string) => attempt(() => messages.find(conversationId, id)?.content),

    send(msgId: string, body: StreamFrameBody, more: Pick<ResponseStreamEvent, 'offset' | 'hidden'> = {}): void {
      const created_at = Math.max(Date.now(), newestRowMs);
      const envelope = { conversation_id: conversationId, msg_id: msgId, turn_id: turnId, created_at };
      sendFrame({ ...envelope, ...more, ...body });
    },
  };
}
