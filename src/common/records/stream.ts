import type { AgentModelInfo, SlashCommand } from './agent.ts';
import type { ConfigOption, ConfigOptionList } from './config-option.ts';
import type {
  ChatMessage,
  MessageContents,
  MessagePosition,
  PlanContent,
  TextMessageContent,
  TextMessageStatus,
  ThinkingContent,
} from './message.ts';
import type { TipErrorInfo, TipsMessageContent } from './tip.ts';
import type { ContextUsage } from './usage.ts';

/** Frames whose data is the content of a row of the same kind, unchanged. */
type RowPayloads = Pick<
  MessageContents,
  | 'tool_call'
  | 'tool_group'
  | 'agent_status'
  | 'permission'
  | 'ask'
  | 'acp_permission'
  | 'acp_terminal_output'
  | 'acp_tool_call'
>;

/** The `data` of each frame type; `unknown` where nobody reads it. */
export interface StreamPayloads extends RowPayloads {
  start: unknown;
  finish: { input_tokens?: number; output_tokens?: number } | null;
  content: string | TextMessageContent;
  text: string | TextMessageContent;
  user_content: string | TextMessageContent;
  teammate_message: ChatMessage;
  thinking: ThinkingContent & { duration_ms?: number };
  thought: unknown;
  plan: PlanContent;
  tips: Omit<TipsMessageContent, 'type'> & Partial<Pick<TipsMessageContent, 'type'> & TipErrorInfo>;
  error: string | TipErrorInfo;
  available_commands: { commands: SlashCommand[] };
  slash_commands_updated: unknown;
  acp_model_info: AgentModelInfo;
  codex_model_info: { model: string };
  acp_config_option: ConfigOption[] | ConfigOptionList;
  config_changed: { modes: string[] };
  acp_context_usage: ContextUsage;
  request_trace: { timestamp: number; backend?: string; model_id?: string; session_mode?: string };
  skill_suggest: unknown;
  cron_trigger: unknown;
  info: unknown;
  system: unknown;
}

export type StreamFrameType = keyof StreamPayloads;

/** A frame without its envelope. */
export type StreamFrameBody<Type extends StreamFrameType = StreamFrameType> = {
  [T in Type]: { type: T; data: StreamPayloads[T] };
}[Type];

export interface StreamEnvelope {
  conversation_id: string;
  msg_id: string;
  turn_id?: string;
  created_at?: number;
  /** Only on frames that a window makes itself. */
  id?: string;
  position?: MessagePosition;
  status?: TextMessageStatus;
  hidden?: boolean;
  /** This piece of text takes the place of the text so far. */
  replace?: boolean;
  /**
   * On "content" and "thinking" frames: where this piece begins in its row's text, in UTF-16 units. A page read in
   * mid-turn holds all text sent so far, so a window that joins then can tell a repeat and a hole.
   */
  offset?: number;
}

/** One streamed frame of a turn; `ResponseStreamEvent<'plan'>` is a frame of that type. */
export type ResponseStreamEvent<Type extends StreamFrameType = StreamFrameType> = StreamEnvelope &
  StreamFrameBody<Type>;
