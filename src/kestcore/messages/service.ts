/** A stored row as the backend handles it; what `content` holds depends on `type`. */
export interface MessageRow {
  /** Unique within the conversation. */
  id: string;
  msg_id: string;
  conversation_id: string;
  type: string;
  position?: 'left' | 'right' | 'center' | 'pop';
  status?: 'finish' | 'pending' | 'error' | 'rezu';
  hidden?: boolean;
  backend_turn_id?: string;
  created_at: number;
  /** A record, or a list for "tool_group". */
  content: object;
}

export type MessageChange = Partial<Pick<MessageRow, 'content' | 'status' | 'hidden' | 'backend_turn_id'>>;

/** Rows keep the order in which they were inserted. Every write is on disk when the call returns. */
export interface MessageService {
  insert(row: MessageRow): void;
  /** A given `content` replaces the whole content, appended pieces included. */
  update(conversationId: string, id: string, change: MessageChange): void;
  /** Adds to `content.content` of a text or thinking row, at a cost that does not grow with the row. */
  append(conversationId: string, id: string, piece: string): void;
  /** Joins appended pieces to their rows and indexes them. Call it when a turn ends; reads do it by themselves. */
  settle(conversationId: string): void;
  /** By row id, else the last row with that `msg_id`. */
  find(conversationId: string, id: string): MessageRow | undefined;
  /** The newest row, or the newest of one type. */
  latest(conversationId: string, type?: string): MessageRow | undefined;
  listTurn(conversationId: string, turnId: string): MessageRow[];
  /** The newest `limit` rows of one type, oldest first: "text" gives a transcript. */
  listOfType(conversationId: string, type: string, limit: number): MessageRow[];
}
