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

export interface ContextResetCapability {
  supported: boolean;
  availability: (typeof CONTEXT_RESET_AVAILABILITIES)[number];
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
  created_at: number;
}

export interface TeamActivityPage {
  items: ({ kind: 'message'; message: TeamMailboxMessage } | { kind: 'task'; task: TeamTask })[];
  next_cursor: { ts: number; id: string } | null;
  has_more: boolean;
}
