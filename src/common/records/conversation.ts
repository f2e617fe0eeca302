import type { FileRef } from './file.ts';
import type { McpServerStatus, SessionMcpServer } from './mcp.ts';
import { type ApiModelRef, fromApiModelOptional, type ModelChoice, type ModelSelection } from './model.ts';
import type { TokenUsage } from './usage.ts';

/** The kind of agent. Conversations of the kinds after "antigravity" come from former installations. */
export type ConversationType =
  'acp' | 'kestrix' | 'antigravity' | 'codex' | 'gemini' | 'nanobot' | 'openclaw-gateway' | 'remote';

export interface ConversationRuntimeState {
  /** "idle", "running", "cancelling" or "waiting_confirmation"; windows add "starting" and "restarting". */
  state: string;
  can_send_message: boolean;
  has_task: boolean;
  task_status?: string;
  is_processing: boolean;
  pending_confirmations: number;
  turn_id: string | null;
  /** The agent takes messages while a turn runs. */
  supports_midturn_delivery: boolean;
}

/** The assistant as it was when the conversation started. */
export interface ConversationAssistant {
  id: string;
  name: string;
  avatar?: string;
  backend?: string;
}

export interface ConversationExtra {
  backend?: string;
  agent_id?: string;
  agent_name?: string;
  custom_agent_id?: string;
  assistant_id?: string;
  preset_assistant_id?: string;
  preset_context?: string;
  preset_rules?: string;
  enabled_skills?: string[];
  workspace?: string;
  is_temporary_workspace?: boolean;
  /** The person chose the workspace. */
  custom_workspace?: boolean;
  default_files?: string[];
  session_mode?: string;
  current_model_id?: string;
  thought_level?: string;
  skills?: string[];
  /** Names of the servers handed to the agent. */
  mcp_servers?: string[];
  mcp_statuses?: McpServerStatus[];
  selected_mcp_server_ids?: string[];
  selected_session_mcp_servers?: SessionMcpServer[];
  last_token_usage?: TokenUsage;
  last_context_limit?: number;
  media_studio?: { kind: 'image' | 'video' };
  cron_job_id?: string;
  cronJobId?: string;
  /** Told only among the conversations of a task: a run has made it, and it goes with the task. */
  is_cron_run?: boolean;
  /** The chat platform on which the conversation is held, and the chat there. */
  source?: string;
  channel_chat_id?: string;
  team_id?: string;
  teamId?: string;
  /** What was said before this moment is not retold to a new session of the agent. */
  context_reset_at?: number;
  fork?: { parent_conversation_id: string; message_id?: string };
  remote?: unknown;
  remoteAgentId?: string;
  is_health_check?: boolean;
  pinned?: boolean;
  pinned_at?: number;
  sortOrder?: number;
}

/** A conversation as the backend sends it. */
export interface ApiConversation {
  id: string;
  name: string;
  type: ConversationType;
  assistant?: ConversationAssistant;
  model?: ApiModelRef | null;
  project_id?: string;
  created_at: number;
  modified_at: number;
  pinned?: boolean;
  pinned_at?: number;
  runtime?: ConversationRuntimeState;
  fork_capability?: { at_turn: boolean };
  prompt_capability?: { image: boolean; audio: boolean };
  extra: ConversationExtra;
}

/** A conversation as host and windows use it. */
export interface Conversation extends Omit<ApiConversation, 'model'> {
  model?: ModelSelection;
}

export interface ConversationPage<Item = Conversation> {
  items: Item[];
  has_more: boolean;
  next_cursor?: string | null;
}

/** Choices that take the place of the assistant's defaults in one conversation. */
export interface ConversationOverrides {
  model?: string;
  /** Only within the backend: whose model it is. */
  provider_id?: string;
  permission?: string;
  thought_level?: string;
  skill_ids?: string[];
  disabled_builtin_skill_ids?: string[];
  mcp_ids?: string[];
}

export interface CreateConversationRequest {
  type?: ConversationType;
  id?: string;
  name?: string;
  assistant?: { id: string; locale?: string; conversation_overrides?: ConversationOverrides } | null;
  model?: ModelChoice;
  extra?: ConversationExtra;
}

export interface ConversationUpdates {
  name?: string;
  /** A name from "user" (also when absent) is protected from the agent's titles; one from "auto" is not. */
  name_source?: 'user' | 'auto';
  model?: ModelChoice;
  extra?: ConversationExtra;
}

export interface ConversationListChange<Item = ApiConversation> {
  conversation_id: string;
  action: 'created' | 'updated' | 'deleted';
  /** The conversation as lists show it, and null when none does. Absent when the list is to be read anew. */
  conversation?: Item | null;
}

export interface SendMessageRequest {
  conversation_id: string;
  input: string;
  files?: (FileRef | string)[];
  /** The conversations that the message mentions. */
  sessions?: { id: string }[];
  artifact_references?: { artifact_id: string; version_id: string }[];
  loading_id?: string;
  inject_skills?: string[];
  /** The sender's own name for the message. It is taken once, so who gets no answer can ask again under that name. */
  msg_id?: string;
}

export interface SendMessageResult {
  turn_id: string;
  runtime: ConversationRuntimeState;
  /** The stored user message. */
  msg_id: string;
}

export type SideQuestionAnswer =
  { status: 'ok'; answer: string } | { status: 'noAnswer' | 'unsupported' | 'toolsRequired' | 'invalid' };

export interface TaskCheckpoint {
  id: string;
  /** "paused_continuable" when the task can be resumed. */
  status: string;
  completed_operations?: unknown[];
  media_jobs?: unknown[];
  deliverable_ids?: string[];
  model_calls_used?: number;
  model_calls_remaining?: number;
  reserved_quota?: number;
  next_stage?: string;
  pause_reason?: string;
}

export interface MentionableConversation {
  id: string;
  name: string;
  project?: string;
  modified_at: number;
}

/** Automatic messages between two conversations come unusually often. */
export interface SessionRateLimit {
  user_id: string;
  from_conversation_id: string;
  from_name?: string;
  to_conversation_id: string;
  to_name?: string;
}

export function fromApiConversation(record: ApiConversation): Conversation {
  // An answer without a JSON body arrives as nothing, and callers test for that.
  if (typeof record !== 'object' || record === null) return record;
  const { model: ref, ...rest } = record;
  const model = fromApiModelOptional(ref);
  return { ...rest, ...(model && { model }), ...(rest.extra && { extra: withCustomWorkspace(rest.extra) }) };
}

function withCustomWorkspace(extra: ConversationExtra): ConversationExtra {
  if (extra.custom_workspace !== undefined) return extra;
  return { ...extra, custom_workspace: Boolean(extra.workspace) && extra.is_temporary_workspace !== true };
}
