import type { ConversationRuntimeState } from './conversation.ts';

export interface TurnLastMessage {
  id?: string;
  type?: string;
  content: unknown;
  status?: string;
  created_at: number;
}

export interface TurnCompletedEvent {
  /** The conversation's id. */
  session_id: string;
  turn_id: string;
  status: string;
  /** "ai_waiting_input", "error", "stopped" or "unknown". */
  state: string;
  detail: string;
  can_send_message: boolean;
  runtime: ConversationRuntimeState;
  workspace: string;
  model: { platform: string; name: string; use_model: string };
  last_message: TurnLastMessage;
}
