import type {
  ChatMessage,
  ChatMessageKind,
  MessageContents,
  MessageEnvelope,
} from '../../src/common/records/message.ts';

type Fields = Partial<MessageEnvelope>;

/** A row of the conversation "c", whose message id is its id. */
export function row<Kind extends ChatMessageKind>(
  id: string,
  type: Kind,
  content: MessageContents[Kind],
  fields: Fields = {},
): ChatMessage<Kind> {
  const envelope: MessageEnvelope = {
    id,
    msg_id: id,
    conversation_id: 'c',
    position: 'left',
    created_at: 0,
    ...fields,
  };
  return { ...envelope, type, content };
}

export const reply = (id: string, content = id, fields: Fields = {}) => row(id, 'text', { content }, fields);

export const question = (id: string, fields: Fields = {}) => reply(id, id, { position: 'right', ...fields });

export const toolCall = (id: string, fields: Fields = {}) => row(id, 'tool_call', { call_id: id }, fields);

/** A streamed piece of the reply `msg_id`. */
export const piece = (msg_id: string, offset: number, text: string, fields: Fields = {}) =>
  reply(`${msg_id}@${offset}`, text, { msg_id, piece: { offset, text }, ...fields });

/** The text of each row that has one, else its kind. */
export function textsOf(rows: readonly ChatMessage[]): string[] {
  return rows.map((one) =>
    one.type === 'text' || one.type === 'thinking' || one.type === 'tips' ? one.content.content : one.type,
  );
}
