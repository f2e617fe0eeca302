import { alwaysAsks } from '../../../common/agent-modes.ts';
import type { Assistant } from '../../../common/records/assistant.ts';
import type { ApiConversation } from '../../../common/records/conversation.ts';
import type { CronAgentConfig, CronExecutionMode, CronJob } from '../../../common/records/cron.ts';
import { withoutAbsent } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import type { ScheduleContext } from './parts.ts';

export function requireJob({ store }: Pick<ScheduleContext, 'store'>, id: string): CronJob {
  const job = store.find(id);
  if (!job) throw new ApiError('NOT_FOUND', 'There is no such scheduled task');
  return job;
}

/** Saves a changed task, with these changes of its state, and tells the windows. */
export function commitJob(
  { store, broadcast }: Pick<ScheduleContext, 'store' | 'broadcast'>,
  changed: CronJob,
  state: CronJob['state'] = {},
): CronJob {
  const job = { ...changed, state: { ...changed.state, ...state } };
  store.save(job);
  broadcast('cron.job-updated', job);
  return job;
}

/**
 * For runs that are set up as this conversation is. A task that goes on in it has its permissions, also when a new
 * conversation has to take its place. One that begins a new conversation each time has nobody there to ask.
 */
export function copyAgentConfig(
  { agents, assistants }: Pick<ScheduleContext, 'agents' | 'assistants'>,
  { assistant, model, extra }: ApiConversation,
  execution_mode: CronExecutionMode = 'existing',
): CronAgentConfig {
  // A conversation of a former installation knows only its agent.
  const used =
    assistant ??
    assistants.list().find(({ source, agent_id }) => source === 'generated' && agent_id === extra.agent_id);
  return withoutAbsent({
    name: used?.name,
    assistant_id: used?.id,
    mode:
      execution_mode === 'existing'
        ? (extra.session_mode ?? 'default')
        : unattendedModeOf({ agents, assistants }, used?.id),
    model_id: model?.model ?? extra.current_model_id,
    model: model ?? undefined,
    config_options: extra.thought_level ? { thought_level: extra.thought_level } : undefined,
    workspace: extra.is_temporary_workspace ? undefined : extra.workspace,
  });
}

export function unattendedModeOf(
  context: Pick<ScheduleContext, 'agents' | 'assistants'>,
  assistantId: string | undefined,
): string {
  return findAgentOf(context, assistantId)?.yolo_id ?? 'yolo';
}

/** Whether a run of the task can stand still until somebody approves what it does. */
export function waitsForApproval(
  context: Pick<ScheduleContext, 'agents' | 'assistants' | 'conversations'>,
  execution_mode: CronExecutionMode | undefined,
  homeId = '',
): boolean {
  const home = context.conversations.find(homeId);
  if (!home) return false;
  const { assistant_id, mode } = copyAgentConfig(context, home, execution_mode);
  const agent = findAgentOf(context, assistant_id);
  return mode !== unattendedModeOf(context, assistant_id) || (agent !== undefined && alwaysAsks(agent));
}

function findAgentOf(
  { agents, assistants }: Pick<ScheduleContext, 'agents' | 'assistants'>,
  assistantId: string | undefined,
) {
  const assistant = assistants.list().find(({ id }) => id === assistantId);
  return agents.find(assistant?.agent_id ?? '');
}

/** Who would carry out the next run. In its conversation a task goes along with what the user changes there. */
export function readAgentConfig(
  context: Pick<ScheduleContext, 'agents' | 'assistants'>,
  { target, metadata }: Pick<CronJob, 'target' | 'metadata'>,
  home: ApiConversation | undefined,
): CronAgentConfig {
  const { agent_config } = metadata;
  if (!home || (agent_config && target.execution_mode !== 'existing')) return agent_config ?? {};
  return { ...agent_config, ...copyAgentConfig(context, home, target.execution_mode) };
}

export function requireAssistant({ assistants }: Pick<ScheduleContext, 'assistants'>, id: string): Assistant {
  const assistant = assistants.list().find((listed) => listed.id === id);
  if (assistant) return assistant;
  throw new ApiError('TEAM_ASSISTANT_NOT_FOUND', 'The assistant of this task is no longer available', {
    details: { assistant_id: id },
  });
}
