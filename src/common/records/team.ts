export const CONTEXT_RESET_AVAILABILITIES = [
  'ready',
  'initializing',
  'busy',
  'dormant',
  'failed',
  'removing',
  'session_stopped',
  'unsupported',
  'leader_not_targetable',
] as const;

/** What a member can be asked to do now. */
export type MemberAvailability = (typeof CONTEXT_RESET_AVAILABILITIES)[number];

/** The code with which the backend refuses an action on a member that is not ready for it. */
export const TEAM_ERROR_CODES = {
  busy: 'TEAM_MEMBER_BUSY',
  initializing: 'TEAM_MEMBER_RUNTIME_STARTING',
  dormant: 'TEAM_MEMBER_DORMANT',
  failed: 'TEAM_MEMBER_RUNTIME_FAILED',
  removing: 'TEAM_MEMBER_REMOVING',
  session_stopped: 'TEAM_SESSION_STOPPED',
  unsupported: 'TEAM_MEMBER_UNSUPPORTED',
  leader_not_targetable: 'TEAM_CONTEXT_RESET_LEADER_NOT_TARGETABLE',
} as const;

/** In the place of a slot id. */
export const TEAM_USER_ID = 'user';
export const TEAM_EVERYONE_ID = '*';

/** The sender's name on a row whose text is a `TeamNotice` as JSON. */
export const TEAM_SYSTEM_SENDER = 'team_system';

export type TeamNotice =
  | { kind: 'context_reset'; member_name: string; runtime_status: 'ready' | 'failed' }
  | { kind: 'round_limit'; turns: number };

export type MemberRuntimeStatus = 'pending' | 'ready' | 'failed' | 'dormant';
export type TeamSessionStatus = 'starting' | 'ready' | 'failed' | 'stopped';

export interface ContextResetCapability {
  supported: boolean;
  availability: MemberAvailability;
}

export type TeamSlotStatus = 'pending' | 'idle' | 'active' | 'completed' | 'failed' | 'dormant';

export interface TeamSlot {
  slot_id: string;
  conversation_id: string;
  role: 'leader' | 'teammate';
  assistant_backend: string;
  assistant_name: string;
  assistant_id?: string;
  icon?: string;
  cli_path?: string;
  model?: string;
  status: TeamSlotStatus;
  pending_confirmations: number;
  context_reset: ContextResetCapability;
}

export interface Team {
  id: string;
  user_id: string;
  name: string;
  workspace: string;
  workspace_mode: 'shared' | 'isolated';
  leader_assistant_id: string;
  assistants: TeamSlot[];
  /** The older name of `leader_assistant_id`. */
  leader_agent_id: string;
  /** The older name of `assistants`. */
  agents: TeamSlot[];
  session_mode?: string;
  /** Only a team that is asked for by its id can be an archived one. */
  archived_at?: number;
  created_at: number;
  updated_at: number;
}

export type TeamMemberDraft = Pick<TeamSlot, 'assistant_name' | 'role' | 'model' | 'assistant_id'>;

export interface TeamTask {
  id: string;
  subject: string;
  description?: string;
  /** A task that is "deleted" is gone. */
  status: string;
  owner?: string;
  blocked_by?: string[];
  created_at: number;
}

export interface TeamMailboxMessage {
  id: string;
  from_agent_id: string;
  to_agent_id: string;
  /** "message", "idle_notification" or "shutdown_request". */
  msg_type: string;
  summary: string;
  content: string;
  /** The task that it hands out. */
  task_id?: string;
  files: string[];
  read: boolean;
  /** Taken back, or its receiver was removed, before it was read. */
  is_dropped?: boolean;
  created_at: number;
}

export type TeamActivityItem = { kind: 'message'; message: TeamMailboxMessage } | { kind: 'task'; task: TeamTask };

export interface TeamActivityPage {
  items: TeamActivityItem[];
  next_cursor: { ts: number; id: string } | null;
  has_more: boolean;
}

/** The work of one member. */
export interface SlotRezu {
  slot_id: string;
  /** "queued", "starting", "running" or "paused"; any other word means that it has none. */
  state: string;
  active_turn_id: string | null;
  active_turn_started_at_ms: number | null;
  active_turn_elapsed_ms: number | null;
  active_turn_slow: boolean | null;
  active_turn_slow_threshold_ms: number | null;
  /** The user's messages. */
  queued_foreground_count?: number;
  queued_background_count?: number;
  /** How many of the queued wait for the user's word since a stop. */
  held_count?: number;
  blocked_reason?: 'session_stopped' | 'removing' | 'runtime_starting' | 'runtime_failed';
}

/** From a message of the user until no member has anything left to do. */
export interface TeamRun {
  team_id: string;
  team_run_id: string;
  status: 'accepted' | 'running' | 'cancelling' | 'completed' | 'cancelled' | 'failed';
  /** Why work may be left undone: "stop" or "round_limit". */
  reason?: string;
  slot_rezu?: SlotRezu[];
}

export interface TeamRunState {
  active_run: TeamRun | null;
  slot_rezu?: SlotRezu[];
}

export interface TeamSendAck {
  run?: TeamRun;
}
