import { randomUUID } from 'node:crypto';
import { findMode, isUnattendedMode } from '../../../common/agent-modes.ts';
import type { ConfigOption } from '../../../common/records/config-option.ts';
import type { ApiModelRef } from '../../../common/records/model.ts';
import { ApiError } from '../../base/errors.ts';
import { asksPerson, findAskingMode, findModeOption } from '../../data/agents/modes.ts';
import { chooseFirstMode } from '../../data/assistants/defaults.ts';
import type { StoredSlot, StoredTeam } from '../../data/teams/store.ts';
import type { TeamParts } from './parts.ts';

export interface MemberRequest {
  name?: string;
  role: StoredSlot['role'];
  model?: string;
  assistant_id?: string;
  [formerField: string]: unknown;
}

export interface TeamRequest {
  /** Given by a window that may have to look for the team. */
  id?: string;
  name: string;
  agents: MemberRequest[];
  workspace?: string;
}

interface Place {
  team: { id: string; name: string; session_mode: string | null };
  /** The folder that the user chose. */
  workspace?: string;
  /** A conversation whose workspace the member shares. */
  besideId?: string;
}

const FORMER_FIELDS = ['backend', 'agent_type', 'custom_agent_id'];
const NO_CHAT_MODEL = /embed|rerank|whisper|tts|dall-e|image|moderation/i;

export function requireAssistant({ assistants }: Pick<TeamParts, 'assistants'>, request: MemberRequest) {
  const field = FORMER_FIELDS.find((name) => request[name] !== undefined);
  if (field) {
    throw new ApiError('TEAM_ASSISTANT_FIELD_UNSUPPORTED', `Use assistant_id instead of ${field}`, {
      details: { field },
    });
  }
  const { assistant_id } = request;
  if (!assistant_id) throw new ApiError('TEAM_ASSISTANT_ID_REQUIRED', 'A member needs an assistant');
  const assistant = assistants.list().find(({ id }) => id === assistant_id);
  if (assistant) return assistant;
  throw new ApiError('TEAM_ASSISTANT_NOT_FOUND', `There is no assistant "${assistant_id}"`, {
    details: { assistant_id },
  });
}

/** Makes the member's conversation, and answers the slot that is yet to be stored. */
export async function createMember(
  parts: Pick<TeamParts, 'agents' | 'assistants' | 'conversations' | 'providers'>,
  { team, workspace, besideId }: Place,
  request: MemberRequest,
): Promise<StoredSlot> {
  const assistant = requireAssistant(parts, request);
  const name = request.name?.trim() || assistant.name;
  const asked = request.model === 'default' ? undefined : request.model;
  const { model: wanted, provider_id } = parts.assistants.setUp(assistant.id, undefined, { model: asked }).choices;
  const model = assistant.agent?.type === 'kestrix' ? findProviderModel(parts, wanted, provider_id) : undefined;
  const first = chooseFirstMode(parts.assistants.get(assistant.id));
  const modes = findModeOption(parts.agents.find(assistant.agent_id)?.config_options);
  const permission = (team.session_mode && followMode(modes, team.session_mode, first)) || first;
  const conversation_overrides = { model: model?.model ?? wanted, permission };
  const conversation = await parts.conversations.create(
    {
      name: titleOf(team, name),
      assistant: { id: assistant.id, conversation_overrides },
      model,
      extra: { team_id: team.id, workspace },
    },
    { isUsersChoice: false, besideId },
  );
  return { slot_id: randomUUID(), team_id: team.id, conversation_id: conversation.id, role: request.role, name };
}

/**
 * The mode that a member takes when its team's changes; nothing when it keeps its own. Modes are each agent's own words, and
 * one that has not told its own yet may know any. Under a leader that asks, none goes on without asking.
 */
export function followMode(modes: ConfigOption | undefined, mode: string, current = ''): string | undefined {
  if (!modes || modes.options.some(({ value }) => value === mode)) return mode;
  if (isUnattendedMode(mode)) return undefined;
  return findMode(modes.options, mode)?.value ?? (asksPerson(current, modes) ? undefined : findAskingMode(modes));
}

/** Search hits and notifications know a member by the title of its conversation. */
export function titleOf(team: Pick<StoredTeam, 'name'>, memberName: string): string {
  return `${team.name} - ${memberName}`;
}

/** The model of this name at the given provider, else at the first one that has it, else the first that can chat. */
export function findProviderModel(
  { providers }: Pick<TeamParts, 'providers'>,
  name?: string,
  providerId?: string,
): ApiModelRef | undefined {
  const usable = providers.list().flatMap(({ id, enabled, models, model_enabled }) => {
    const offered = enabled ? models.filter((model) => model_enabled?.[model] !== false) : [];
    return offered.map((model) => ({ provider_id: id, model }));
  });
  const namesakes = usable.filter(({ model }) => model === name);
  return (
    namesakes.find(({ provider_id }) => provider_id === providerId) ??
    namesakes[0] ??
    usable.find(({ model }) => !NO_CHAT_MODEL.test(model))
  );
}
