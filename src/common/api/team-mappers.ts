/*
 * Turns the backend's loose team records into the strict `Team` and `TeamSlot`, and member drafts
 * into the form the backend takes. `fromApiTeam` maps each slot with `fromApiTeamSlot`, which
 * translates the status and parses the reset capability. Many missing fields get a default, but a
 * bad `context_reset` throws and so fails the whole team.
 */
import {
  CONTEXT_RESET_AVAILABILITIES,
  type ContextResetCapability,
  type Team,
  type TeamMemberDraft,
  type TeamSlot,
  type TeamSlotStatus,
} from '../records/team.ts';
import { isRecord } from '../values.ts';

/** A slot as the backend sends it, perhaps under older field names. */
export interface ApiTeamSlot extends Partial<Omit<TeamSlot, 'role' | 'status' | 'context_reset'>> {
  role?: string;
  status?: string;
  context_reset?: unknown;
  backend?: string;
  agent_type?: string;
  agent_name?: string;
  name?: string;
  pendingConfirmations?: number;
}

export interface ApiTeam extends Partial<Omit<Team, 'workspace_mode' | 'assistants' | 'agents'>> {
  workspace_mode?: string;
  assistants?: ApiTeamSlot[];
  agents?: ApiTeamSlot[];
}

/**
 * The keys are the backend's words. `active` and `failed` are results but not keys, so a status
 * that was already mapped must not be mapped again: it would turn into `idle`.
 */
const SLOT_STATUSES = new Map<string | undefined, TeamSlotStatus>([
  ['pending', 'pending'],
  ['working', 'active'],
  ['thinking', 'active'],
  ['tool_use', 'active'],
  ['completed', 'completed'],
  ['error', 'failed'],
  ['dormant', 'dormant'],
]);

export function normalizeTeamAgentStatus(status: string | undefined): TeamSlotStatus {
  return SLOT_STATUSES.get(status) ?? 'idle';
}

export function fromApiTeam(record: ApiTeam | null | undefined): Team {
  // A missing record gives a team with empty ids, no slots and zero times, not an error.
  const raw = record ?? {};
  const leaderId = raw.leader_assistant_id ?? raw.leader_agent_id ?? '';
  // The first field that holds an array wins even when it is empty, so `agents` is read only if
  // `assistants` is no array.
  const slots = ([raw.assistants, raw.agents].find((list) => Array.isArray(list)) ?? []).map(fromApiTeamSlot);
  // The leader and the slots appear under both old and new names. Both lists are the same array,
  // so a change to one shows in the other.
  return {
    id: raw.id ?? '',
    user_id: raw.user_id ?? '',
    name: raw.name ?? '',
    workspace: raw.workspace ?? '',
    workspace_mode: raw.workspace_mode === 'isolated' ? 'isolated' : 'shared',
    leader_assistant_id: leaderId,
    assistants: slots,
    leader_agent_id: leaderId,
    agents: slots,
    session_mode: raw.session_mode,
    archived_at: raw.archived_at,
    created_at: raw.created_at ?? 0,
    updated_at: raw.updated_at ?? 0,
  };
}

export function fromApiTeamSlot(raw: ApiTeamSlot): TeamSlot {
  // `??` passes over null and undefined only, so an empty `assistant_name` is kept and the older
  // names are not tried.
  return {
    slot_id: raw.slot_id ?? '',
    conversation_id: raw.conversation_id ?? '',
    role: raw.role === 'lead' || raw.role === 'leader' ? 'leader' : 'teammate',
    assistant_backend: raw.assistant_backend ?? raw.backend ?? raw.agent_type ?? '',
    assistant_name: raw.assistant_name ?? raw.agent_name ?? raw.name ?? '',
    assistant_id: raw.assistant_id,
    icon: raw.icon,
    cli_path: raw.cli_path,
    model: raw.model,
    status: normalizeTeamAgentStatus(raw.status),
    pending_confirmations: raw.pending_confirmations ?? raw.pendingConfirmations ?? 0,
    context_reset: parseContextReset(raw.context_reset),
  };
}

export function toApiTeamAgent({ assistant_name, role, model, assistant_id }: TeamMemberDraft) {
  if (!assistant_id) throw new Error('assistant_id is required');
  // The backend's word for the leader is `lead`, which `fromApiTeamSlot` turns back. `||` also
  // replaces an empty model with `default`.
  return { name: assistant_name, role: role === 'leader' ? 'lead' : role, model: model || 'default', assistant_id };
}

function parseContextReset(value: unknown): ContextResetCapability {
  if (isRecord(value) && typeof value.supported === 'boolean') {
    // Looks the value up among the known ones, which checks it and gives it its exact type. An
    // unknown word falls through to the error below.
    const availability = CONTEXT_RESET_AVAILABILITIES.find((known) => known === value.availability);
    if (availability) return { supported: value.supported, availability };
  }
  throw new Error('Invalid team context-reset capability');
}
