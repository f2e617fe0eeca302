import type { AcpPermissionContent, AskContent, PermissionContent } from './confirmation.ts';
import type { Conversation } from './conversation.ts';
import type { TipsMessageContent } from './tip.ts';
import type { AcpTerminalOutputContent, AcpToolCallContent, ToolCallContent, ToolGroupItem } from './tool-call.ts';

export const MESSAGE_POSITIONS = ['left', 'right', 'center', 'pop'] as const;
export type MessagePosition = (typeof MESSAGE_POSITIONS)[number];

/**
 * On a user's row, "pending" means not yet taken up by the agent, "rezu" that delivery is unconfirmed, and "error" that
 * the agent will never get it.
 */
export const TEXT_MESSAGE_STATUSES = ['finish', 'pending', 'error', 'rezu'] as const;
export type TextMessageStatus = (typeof TEXT_MESSAGE_STATUSES)[number];

export interface CronTriggerMeta {
  source: 'cron';
  cron_job_id: string;
  cron_job_name: string;
  triggered_at: number;
}

export interface TextMessageContent {
  content: string;
  /** This piece takes the place of the text so far. */
  replace?: true;
  cronMeta?: CronTriggerMeta;
  teammateMessage?: true;
  senderName?: string;
  senderAgentType?: string;
  senderConversationId?: string;
}

export interface AgentStatusContent {
  status: 'connecting' | 'connected' | 'authenticated' | 'session_active' | 'error' | 'disconnected';
  backend?: string;
  agent_name?: string;
}

export interface PlanEntry {
  content: string;
  status: 'pending' | 'in_progress' | 'completed';
}

export interface PlanContent {
  entries: PlanEntry[];
  turn_id?: string;
}

export interface ThinkingContent {
  content: string;
  subject?: string;
  /** Milliseconds. */
  duration?: number;
  /** "done" closes the block; anything else means that the agent still thinks. */
  status?: string;
}

export interface MessageContents {
  text: TextMessageContent;
  tips: TipsMessageContent;
  tool_call: ToolCallContent;
  tool_group: ToolGroupItem[];
  agent_status: AgentStatusContent;
  permission: PermissionContent;
  ask: AskContent;
  acp_permission: AcpPermissionContent;
  acp_terminal_output: AcpTerminalOutputContent;
  acp_tool_call: AcpToolCallContent;
  plan: PlanContent;
  thinking: ThinkingContent;
  available_commands: undefined;
}

export type ChatMessageKind = keyof MessageContents;

export interface MessageEnvelope {
  id: string;
  /** Shared by all frames of one streamed message. */
  msg_id?: string;
  conversation_id: string;
  position?: MessagePosition;
  /** Text rows only. */
  status?: TextMessageStatus;
  /** Kept, but not drawn. */
  hidden?: boolean;
  /** Only on rows loaded from the backend. */
  backend_turn_id?: string;
  /** Only in windows, on rows that were streamed there. */
  streamedTurnId?: string;
  /** Only in windows: the backend knows no turn of this row, as of those that a former installation left. */
  isTurnless?: true;
  created_at: number;
  /** Only in windows: streamed text that has not been joined to the row's, since what lies between is still missing. */
  piece?: TextPiece;
}

/** A stretch of a row's text, and where in that text it begins. */
export interface TextPiece {
  offset: number;
  text: string;
}

/** One row of a conversation; `ChatMessage<'text'>` is a row of that kind. */
export type ChatMessage<Kind extends ChatMessageKind = ChatMessageKind> = {
  [K in Kind]: MessageEnvelope & { type: K; content: MessageContents[K] };
}[Kind];

export interface MessagePageQuery {
  limit?: number;
  before?: string;
  after?: string;
  anchor_message_id?: string;
  content_mode?: 'compact' | 'full';
}

export interface MessagePage {
  /** Oldest first. */
  items: ChatMessage[];
  oldest_cursor?: string | null;
  newest_cursor?: string | null;
  has_more_before: boolean;
  has_more_after: boolean;
}

export interface MessageSearchHit<Record = Conversation> {
  conversation: Record;
  message_id: string;
  message_type: ChatMessageKind;
  message_created_at: number;
  preview_text: string;
}

export interface MessageSearchPage<Record = Conversation> {
  items: MessageSearchHit<Record>[];
  has_more: boolean;
}

export interface UserMessageCreated {
  conversation_id: string;
  msg_id: string;
  position: MessagePosition;
  status: TextMessageStatus;
  hidden?: boolean;
  created_at: number;
  content: string;
}

export interface MessageStatusChange {
  conversation_id: string;
  msg_id: string;
  status: TextMessageStatus;
}
