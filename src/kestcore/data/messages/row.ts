import { isRecord } from '../../../common/values.ts';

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

/** The text of a text, thinking or tips row. */
export function textOf({ content }: MessageRow): string {
  return isRecord(content) && typeof content.content === 'string' ? content.content : '';
}
