/*
 * Works out how a new conversation runs, without storing anything. It joins the wishes in `extra`
 * with the assistant's preset, finds the agent, and then the skills and tool servers. The result
 * is split: `launch` holds what sessions start from, `fields` what goes into the record. A missing
 * or unknown agent ends in an error before skills and servers are looked up.
 */
import { isAbsolute } from 'node:path';
import type { ManagedAgent } from '../../../common/records/agent.ts';
import type {
  ApiConversation,
  ConversationExtra,
  ConversationOverrides,
} from '../../../common/records/conversation.ts';
import { ApiError } from '../../base/errors.ts';
import { parseInput } from '../../base/validation.ts';
import { type AgentService, KESTRIX_AGENT_ID } from '../agents/service.ts';
import type { AssistantService } from '../assistants/service.ts';
import type { McpService } from '../mcp/service.ts';
import type { SkillService } from '../skills/service.ts';
import type { Launch } from './contract.ts';
import { type Creation, sessionServersSchema } from './schemas.ts';

export interface SetupParts {
  agents: Pick<AgentService, 'find' | 'list'>;
  assistants: Pick<AssistantService, 'setUp'>;
  skills: Pick<SkillService, 'forSession'>;
  mcp: Pick<McpService, 'forSession'>;
}

/** A new conversation, but for its identity and workspace. */
export interface Setup {
  fields: Pick<ApiConversation, 'type' | 'name' | 'assistant' | 'model' | 'extra'>;
  launch: Launch;
  choices: ConversationOverrides;
}

/** Decides which agent runs a new conversation, and with what. */
export async function setUpConversation(parts: SetupParts, request: Creation): Promise<Setup> {
  const { assistant, extra } = request;
  // An override goes before the same wish in `extra`: with `session_mode: 'a'` and an override
  // `permission: 'b'`, the wish is 'b'.
  const wishes = { ...wishesIn(extra), ...assistant?.conversation_overrides };
  const preset = assistant ? parts.assistants.setUp(assistant.id, assistant.locale, wishes) : undefined;
  // The agent that the request names counts only where no preset gives one.
  const agent = requireAgent(parts.agents, preset?.agentId ?? agentNamedBy(request));
  const choices = preset?.choices ?? wishes;
  const skills = await parts.skills.forSession({
    enabled: choices.skill_ids,
    disabledBuiltin: choices.disabled_builtin_skill_ids,
  });
  // The names go into the record; the rest is spread into the launch.
  const { serverNames, ...servers } = chooseServers(parts.mcp, choices.mcp_ids, extra);

  const launch: Launch = {
    agentId: agent.id,
    rules: preset?.rules ?? '',
    skills: skills.map(({ name }) => name),
    preloadedSkills: choices.skill_ids,
    ...servers,
    model: choices.model,
    mode: choices.permission,
    thoughtLevel: choices.thought_level,
    // Files of a project are named by their path within it, where the agent works anyway.
    defaultFiles: extra.default_files?.filter((path) => isAbsolute(path)) ?? [],
  };
  const backend = agent.backend ?? agent.agent_type;
  // The settled values are written over those in `extra`, so the record shows what the
  // conversation really starts with. The session servers are still in this `extra`; `withExtra`
  // takes them out when the service inserts the record.
  return {
    launch,
    choices,
    fields: {
      type: agent.agent_type,
      name: request.name,
      assistant: preset && { ...preset.profile, backend },
      model: request.model ?? undefined,
      extra: {
        ...extra,
        backend,
        agent_id: agent.id,
        agent_name: agent.name,
        current_model_id: launch.model,
        session_mode: launch.mode,
        thought_level: launch.thoughtLevel,
        skills: launch.skills,
        mcp_servers: serverNames,
      },
    },
  };
}

/**
 * Disabled skills have no counterpart in `extra`, so they can come only from the overrides or the
 * preset.
 */
function wishesIn(extra: ConversationExtra): ConversationOverrides {
  return {
    model: extra.current_model_id,
    permission: extra.session_mode,
    thought_level: extra.thought_level,
    skill_ids: extra.enabled_skills,
    mcp_ids: extra.selected_mcp_server_ids,
  };
}

function agentNamedBy({ type, extra }: Creation): string {
  if (type === 'kestrix') return KESTRIX_AGENT_ID;
  // The first name that is present wins: with `backend: 'b'` and `type: 't'` alone, the id is 'b'.
  const id = extra.agent_id ?? extra.custom_agent_id ?? extra.backend ?? type;
  if (id === undefined) throw new ApiError('BAD_REQUEST', 'A conversation needs an assistant or an agent');
  return id;
}

function requireAgent(agents: SetupParts['agents'], id: string): ManagedAgent {
  const agent = agents.find(id);
  if (!agent) throw new ApiError('NOT_FOUND', `There is no agent "${id}"`);
  return agent;
}

/** Stored servers are kept by id alone: their addresses and tokens change, and windows see them masked. */
function chooseServers(mcp: SetupParts['mcp'], ids: string[] | undefined, extra: ConversationExtra) {
  const refs = parseInput(sessionServersSchema, extra.selected_session_mcp_servers);
  const chosen = mcp.forSession({ ids, refs });
  // Asking again by id alone shows which servers are stored. If 'a' is stored and 'x' came with
  // the request, this gives ['a'], and 'x' is kept whole in `sessionMcpServers`.
  const storedIds = mcp.forSession({ ids: chosen.map(({ id }) => id) }).map(({ id }) => id);
  return {
    mcpServerIds: storedIds,
    sessionMcpServers: chosen.filter(({ id }) => !storedIds.includes(id)),
    serverNames: chosen.map(({ name }) => name),
  };
}
