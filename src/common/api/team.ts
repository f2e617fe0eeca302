/*
 * Builds the calls and events of teams: their members, sessions, messages, tasks and runs. Small
 * helpers turn the ids in the parameters into routes, and body mappers pick and rename the fields
 * that the backend expects. Answers that hold teams or slots pass through the mappers, so callers
 * see one shape whichever field names the backend used. The helpers written as constants must
 * stand above `team`, which uses them while it is being built.
 */
import { httpDelete, httpGet, httpPatch, httpPost, httpPut, noBody } from '../backend-client/descriptors.ts';
import { path, uriQuery } from '../backend-client/path.ts';
import { withResponseMap } from '../bridge/endpoints.ts';
import type { ConfigOptionAnswer, ConfigOptionList } from '../records/config-option.ts';
import type { SendMessageRequest } from '../records/conversation.ts';
import type {
  TeamActivityPage,
  TeamMailboxMessage,
  TeamMemberDraft,
  TeamRunState,
  TeamSendAck,
  TeamTask,
} from '../records/team.ts';
import { backendEvent } from './emitters.ts';
import type { ById } from './params.ts';
import { type ApiTeam, type ApiTeamSlot, fromApiTeam, fromApiTeamSlot, toApiTeamAgent } from './team-mappers.ts';

/**
 * Used by `listMailbox` and `listTasks` when no limit is given. `listActivity` does not use it and
 * passes on what it gets.
 */
const DEFAULT_LIST_LIMIT = 500;

type OfTeam<Fields = unknown> = { team_id: string } & Fields;
/**
 * Adds the slot to the team's id, for routes below `/agents`. Calls about config options use
 * `OfMember` instead, as their route names the member's conversation.
 */
type OfSlot<Fields = unknown> = OfTeam<{ slot_id: string } & Fields>;
type OfMember<Fields = unknown> = OfTeam<{ conversation_id: string } & Fields>;
/**
 * `reason` is optional and travels in the body, while the team and run ids go into the path.
 */
type OfRun<Fields> = OfTeam<{ team_run_id: string; reason?: string } & Fields>;
type Message = Pick<SendMessageRequest, 'input' | 'files' | 'msg_id'>;

/**
 * Each field is optional and goes into the query under its own name.
 */
interface ActivityQuery {
  limit?: number;
  cursor_ts?: number;
  cursor_id?: string;
  direction?: 'asc' | 'desc';
  kind?: 'all' | 'message' | 'task';
}

const byId = ({ id }: ById) => path`/api/teams/${id}`;
const at = ({ team_id }: OfTeam) => path`/api/teams/${team_id}`;
/**
 * Takes the end of a route and answers the function that builds the whole from the parameters.
 * `rest` is appended as it stands, so it must bring its own slash: `/session` gives
 * `/api/teams/t1/session`.
 */
const below = (rest: string) => (params: OfTeam) => at(params) + rest;
/**
 * An empty `rest` addresses the slot itself, as `removeAgent` does; `/model` gives
 * `/api/teams/t1/agents/s1/model`.
 */
const belowSlot = (rest: string) => (params: OfSlot) => at(params) + path`/agents/${params.slot_id}` + rest;
const atOptions = (params: OfMember) => at(params) + path`/conversations/${params.conversation_id}/config-options`;
/**
 * The backend calls the text `content`, not `input`. `interruptAgent` does not use this mapper,
 * because its route takes the text as `message`.
 */
const toMessageBody = ({ input, files, msg_id }: Message) => ({ content: input, files, msg_id });

/**
 * `create` and `addAgent` throw while building the body if a draft has no `assistant_id`. `list`
 * answers an empty list when the backend sends no array, and `get` keeps null for a missing team
 * instead of letting `fromApiTeam` make an empty one. `listTasks` sends either ids or a limit: ids
 * `a` and `b` become `a,b` and the limit is dropped, while no ids or an empty list send the limit,
 * 500 by default. `interruptAgent` sends `retain` as the queue policy unless told otherwise.
 */
export const team = {
  create: withResponseMap(
    httpPost<ApiTeam, { id?: string; name: string; agents: TeamMemberDraft[]; workspace?: string }>(
      '/api/teams',
      ({ id, name, agents, workspace }) => ({
        id,
        name,
        agents: agents.map(toApiTeamAgent),
        workspace: workspace || undefined,
      }),
    ),
    fromApiTeam,
  ),
  list: withResponseMap(
    httpGet<ApiTeam[] | undefined, { user_id: string }>(({ user_id }) => `/api/teams${uriQuery({ user_id })}`),
    (teams) => (Array.isArray(teams) ? teams.map(fromApiTeam) : []),
  ),
  get: withResponseMap(httpGet<ApiTeam | null, ById>(byId), (record) => (record ? fromApiTeam(record) : null)),
  remove: httpDelete<unknown, ById>(byId),
  renameTeam: httpPatch<unknown, ById & { name: string }>(
    (params) => `${byId(params)}/name`,
    ({ name }) => ({ name }),
  ),

  addAgent: withResponseMap(
    httpPost<ApiTeamSlot, OfTeam<{ id?: string; assistant: TeamMemberDraft }>>(
      below('/agents'),
      ({ id, assistant }) => ({ id, assistant: toApiTeamAgent(assistant) }),
    ),
    fromApiTeamSlot,
  ),
  removeAgent: httpDelete<unknown, OfSlot>(belowSlot('')),
  renameAgent: httpPatch<unknown, OfSlot<{ new_name: string }>>(belowSlot('/name'), ({ new_name }) => ({
    name: new_name,
  })),
  updateAgentModel: httpPatch<unknown, OfSlot<{ model_id: string }>>(belowSlot('/model'), ({ model_id }) => ({
    model_id,
  })),
  attachAgent: httpPost<unknown, OfSlot>(belowSlot('/attach')),
  restartAgentRuntime: httpPost<unknown, OfSlot>(belowSlot('/runtime/restart')),
  resetAgentContext: httpPost<{ reset_status: string; runtime_status: string }, OfSlot>(belowSlot('/context/reset')),
  getConfigOptions: httpGet<Partial<ConfigOptionList>, OfMember>(atOptions),
  setConfigOption: httpPut<ConfigOptionAnswer, OfMember<{ option_id: string; value: string }>>(
    (params) => atOptions(params) + path`/${params.option_id}`,
    ({ value }) => ({ value }),
  ),

  ensureSession: httpPost<unknown, OfTeam>(below('/session')),
  stop: httpDelete<unknown, OfTeam>(below('/session')),
  activeLease: httpPost<unknown, OfTeam>(below('/active-lease'), noBody),
  setSessionMode: httpPost<unknown, OfTeam<{ session_mode: string }>>(below('/session-mode'), ({ session_mode }) => ({
    mode: session_mode,
  })),
  getRunState: httpGet<TeamRunState, OfTeam>(below('/run-state')),
  listMailbox: httpGet<TeamMailboxMessage[], OfTeam<{ limit?: number }>>(
    (params) => `${at(params)}/mailbox${uriQuery({ limit: params.limit ?? DEFAULT_LIST_LIMIT })}`,
  ),
  listTasks: httpGet<TeamTask[], OfTeam<{ ids?: string[]; limit?: number }>>(
    ({ ids = [], limit = DEFAULT_LIST_LIMIT, ...params }) =>
      `${at(params)}/tasks${uriQuery(ids.length > 0 ? { ids: ids.join(',') } : { limit })}`,
  ),
  listActivity: httpGet<TeamActivityPage, OfTeam<ActivityQuery>>(
    ({ limit, cursor_ts, cursor_id, direction, kind, ...params }) =>
      `${at(params)}/activity${uriQuery({ limit, cursor_ts, cursor_id, direction, kind })}`,
  ),

  sendMessage: httpPost<TeamSendAck, OfTeam<Message>>(below('/messages'), toMessageBody),
  sendMessageToAgent: httpPost<TeamSendAck, OfSlot<Message>>(belowSlot('/messages'), toMessageBody),
  interruptAgent: httpPost<unknown, OfSlot<Message & { reason?: string; queued_policy?: string }>>(
    belowSlot('/interrupt'),
    ({ input, files, msg_id, reason, queued_policy = 'retain' }) => ({
      message: input,
      files,
      msg_id,
      reason,
      queued_policy,
    }),
  ),
  /** What a member has held back since the user stopped it goes on, or is dropped. */
  releaseHeld: httpPost<unknown, OfSlot>(belowSlot('/held/release')),
  dropHeld: httpDelete<unknown, OfSlot>(belowSlot('/held')),
  cancelRun: httpPost<unknown, OfRun<{ target_slot_id?: string }>>(
    (params) => at(params) + path`/runs/${params.team_run_id}/cancel`,
    ({ target_slot_id, reason }) => ({ target_slot_id, reason }),
  ),
  cancelChildTurn: haltSlot('cancel'),
  pauseSlotRezu: haltSlot('pause'),

  agentStatusChanged: backendEvent('team.agentStatusChanged'),
  agentSpawned: backendEvent('team.agentSpawned'),
  agentRemoved: backendEvent('team.agentRemoved'),
  agentRenamed: backendEvent('team.agentRenamed'),
  agentRuntimeStatusChanged: backendEvent('team.agentRuntimeStatusChanged'),
  listChanged: backendEvent('team.listChanged'),
  created: backendEvent('team.created'),
  removed: backendEvent('team.removed'),
  renamed: backendEvent('team.renamed'),
  teammateMessage: backendEvent('team.teammateMessage'),
  sessionStatusChanged: backendEvent('team.sessionStatusChanged'),
  /** Without a `task` the list is to be reloaded. */
  taskChanged: backendEvent('team.taskChanged'),
  mailboxChanged: backendEvent('team.mailboxChanged'),
  sessionChanged: backendEvent('team.sessionChanged'),
  runAccepted: backendEvent('team.runAccepted'),
  runStarted: backendEvent('team.runStarted'),
  runUpdated: backendEvent('team.runUpdated'),
  runCompleted: backendEvent('team.runCompleted'),
  runCancelled: backendEvent('team.runCancelled'),
  runFailed: backendEvent('team.runFailed'),
  childTurnStarted: backendEvent('team.childTurnStarted'),
  childTurnCompleted: backendEvent('team.childTurnCompleted'),
  childTurnCancelled: backendEvent('team.childTurnCancelled'),
  slotRezuChanged: backendEvent('team.slotRezuChanged'),
};

/**
 * Builds the two calls that halt one slot within a run; they differ only in the last part of the
 * route. As a function declaration it can stand below `team`, which calls it while being built.
 */
function haltSlot(action: 'cancel' | 'pause') {
  // The slot is named in the path, as in `/api/teams/t1/runs/r1/agents/s1/pause`, so the body
  // holds just the reason. `cancelRun` instead names its optional target slot in the body.
  return httpPost<unknown, OfRun<{ slot_id: string }>>(
    (params) => at(params) + path`/runs/${params.team_run_id}/agents/${params.slot_id}/${action}`,
    ({ reason }) => ({ reason }),
  );
}
