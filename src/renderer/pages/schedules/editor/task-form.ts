/*
 * Carries a scheduled task from its stored record into an editable form and back. openTaskForm
 * fills the form, and judgeForm applies the rules of the task's conversation to it and names the
 * gaps. buildCronAgentConfig turns the chosen assistant and model into the stored configuration,
 * and saveTask creates or updates the task with it. Both judgeForm and saveTask open the stored
 * job afresh to learn what has changed, so openTaskForm has to give equal values for an unchanged
 * job.
 */
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { getPrimaryModels } from '../../../../common/models/capabilities.ts';
import type { ManagedAgent } from '../../../../common/records/agent.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import type { CronAgentConfig, CronExecutionMode, CronJob, CronSchedule } from '../../../../common/records/cron.ts';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { makeOnce } from '../../../base/transport/make-once.ts';
import { isKestrixAssistant, toAssistantDisplayInfo } from '../../../state/agents/assistant-identity.ts';
import type { ProviderModel } from '../../../state/models/model-providers.ts';
import { buildCronSchedule, getForeignTimeZone } from '../../../state/schedules/time-zone.ts';
import { describeCronExpression } from '../../../state/schedules/wording.ts';
import { readScheduleChoice, type ScheduleChoice, toCronExpression } from './expressions.ts';

const addTaskOnce = makeOnce({
  create: ipcBridge.cron.addJob.invoke,
  find: (job_id) => ipcBridge.cron.getJob.invoke({ job_id }),
});

export interface TaskForm {
  name: string;
  prompt: string;
  executionMode: CronExecutionMode;
  isQueueProtected: boolean;
  /** Absent while a task keeps a schedule that the controls cannot say. */
  schedule?: ScheduleChoice;
  /** The zone of the times in it, when that is not the person's own. */
  timeZone?: string;
  assistantId?: string;
  modelId?: string;
  providerId?: string;
  configOptions?: Record<string, string>;
  workspace: string;
}

/**
 * A stored task without an execution mode counts as "existing", whereas a new task starts with
 * "new_conversation". Without a job the schedule is the manual one, read from an empty expression.
 */
export function openTaskForm(job: CronJob | undefined): TaskForm {
  const config = job?.metadata.agent_config;
  return {
    name: job?.name ?? '',
    prompt: job?.target.payload.text ?? '',
    executionMode: job ? job.target.execution_mode || 'existing' : 'new_conversation',
    isQueueProtected: job?.state.queue_enabled ?? false,
    schedule: job ? openSchedule(job.schedule) : readScheduleChoice(''),
    timeZone: job && getForeignTimeZone(job.schedule),
    assistantId: config?.assistant_id,
    modelId: config?.model_id ?? config?.model?.model,
    providerId: config?.model?.provider_id,
    configOptions: config?.config_options,
    workspace: config?.workspace ?? '',
  };
}

/**
 * The controls have no way to say an "every" schedule. It is left undefined, and saveTask then
 * sends no schedule unless the person has chosen one.
 */
function openSchedule(schedule: CronSchedule): ScheduleChoice | undefined {
  return schedule.kind === 'every' ? undefined : readScheduleChoice(schedule.expr);
}

interface FormSurroundings {
  /** The task as it is stored by now; nothing for a new one. */
  job?: CronJob;
  /** Where the task's conversation belongs. */
  home: 'standalone' | 'checking' | 'team';
  /** Nothing until they are known. */
  assistants?: readonly Assistant[];
}

/** Who runs the task and with which rights, were it saved as it stands, and what keeps it from being saved. */
export function judgeForm(typed: TaskForm, { job, home, assistants }: FormSurroundings) {
  // Read from the job and not from the typed form, since the typed mode and assistant may already
  // differ from what is stored.
  const stored = job && openTaskForm(job);
  const executionMode = home === 'team' ? 'existing' : typed.executionMode;
  // An ongoing conversation keeps its own assistant. One that was chosen before the mode would not be saved.
  const keepsAssistant = stored !== undefined && [stored.executionMode, executionMode].includes('existing');
  // If the stored or the wanted mode is "existing", the stored assistant wins: with "old" stored
  // and "new" typed, the form returned holds "old". Between two modes of "new_conversation" the
  // typed one stays.
  const form: TaskForm = { ...typed, executionMode, assistantId: (keepsAssistant ? stored : typed).assistantId };
  const isAssistantEditable = home === 'standalone' && !keepsAssistant;
  const assistant = assistants?.find(({ id }) => id === form.assistantId);
  // While the list is still undefined nothing is called lost, so no false alarm shows during
  // loading. A form without an assistant is not lost either, but a gap where one can be chosen.
  const isAssistantLost = assistants !== undefined && !assistant && form.assistantId !== undefined;
  return {
    form,
    assistant,
    isAssistantEditable,
    isAssistantLost,
    /** Only a conversation that is there has permissions of its own. */
    hasFullAccess: home === 'standalone' && (executionMode === 'new_conversation' || !job?.metadata.conversation_id),
    gaps: findGaps(form, isAssistantEditable && (!form.assistantId || isAssistantLost)),
  };
}

/** The keys of the messages for the fields that are not filled in. */
function findGaps({ name, prompt, schedule }: TaskForm, lacksAssistant: boolean) {
  // Gives a key such as "cron.page.form.nameRequired" for an empty field and undefined for a
  // filled one, so a form can be saved when all gaps are undefined.
  const unless = (isFilled: unknown, field: string) => (isFilled ? undefined : `cron.page.form.${field}Required`);
  return {
    name: unless(name.trim(), 'name'),
    prompt: unless(prompt.trim(), 'prompt'),
    assistant: unless(!lacksAssistant, 'assistant'),
    expression: unless(schedule?.frequency !== 'custom' || toCronExpression(schedule), 'cronExpr'),
  };
}

/** The built-in engine cannot use a provider that needs Google's sign-in. */
export function selectUsableProviders(providers: readonly ModelProvider[]): ModelProvider[] {
  return providers.filter(({ platform }) => !platform.toLowerCase().includes('gemini-with-google-auth'));
}

/** The chosen model at a provider that still offers it; without a choice, the first model there is. */
export function resolveProviderModel(form: TaskForm, providers: readonly ModelProvider[]): ProviderModel | undefined {
  // A chosen model is never swapped for another: if no provider offers it any more, the result is
  // undefined. The provider is more lenient; when the chosen one lacks the model, the first that
  // offers it steps in.
  const use_model = form.modelId ?? providers.flatMap(getPrimaryModels)[0];
  if (!use_model) return undefined;
  const offering = providers.filter((provider) => getPrimaryModels(provider).includes(use_model));
  const provider = offering.find(({ id }) => id === form.providerId) ?? offering[0];
  return provider && { ...provider, use_model };
}

/**
 * Throws a translated message when the assistant is not in the list, or when a Kestrix assistant
 * has no usable model.
 */
export function buildCronAgentConfig(
  form: TaskForm,
  {
    agents,
    assistants,
    providers,
  }: { agents: readonly ManagedAgent[]; assistants: readonly Assistant[]; providers: readonly ModelProvider[] },
): CronAgentConfig {
  const assistant = assistants.find(({ id }) => id === form.assistantId);
  if (!assistant) throw new Error(i18n.t('cron.page.form.assistantRequired'));
  const common = {
    name: toAssistantDisplayInfo(assistant, i18n.language).name.trim(),
    assistant_id: assistant.id,
    mode: agents.find(({ id }) => id === assistant.agent_id)?.yolo_id || 'yolo',
    workspace: form.workspace || undefined,
  };
  const { configOptions: config_options } = form;
  // Other assistants may go without a model: model_id stays undefined when none was chosen, and no
  // provider is looked up or stored.
  if (!isKestrixAssistant(assistant)) return { ...common, model_id: form.modelId, config_options };
  const chosen = resolveProviderModel(form, providers);
  if (!chosen) throw new Error(i18n.t('cron.page.form.kestrixModelRequired'));
  const { id: provider_id, use_model } = chosen;
  return { ...common, model_id: use_model, config_options, model: { provider_id, model: use_model, use_model } };
}

export async function saveTask(form: TaskForm, agent_config: CronAgentConfig | undefined, job: CronJob | undefined) {
  const { name, prompt, executionMode: execution_mode, isQueueProtected: queue_enabled } = form;
  if (!job) {
    const schedule = buildSchedule(form.schedule ?? readScheduleChoice(''), undefined);
    const draft = { name, schedule, prompt, execution_mode, queue_enabled, agent_config };
    return addTaskOnce({ ...draft, conversation_id: '', created_by: 'user' });
  }
  // The schedule is compared as cron text, not as control values. A daily preset and a custom
  // daily form at 09:00 both give "0 9 * * *", so moving between them keeps the stored schedule. A
  // changed zone alone is enough to send it again.
  const former = openTaskForm(job);
  const isKept =
    form.schedule &&
    former.schedule &&
    toCronExpression(form.schedule) === toCronExpression(former.schedule) &&
    form.timeZone === former.timeZone;
  return ipcBridge.cron.updateJob.invoke({
    job_id: job.id,
    updates: {
      name,
      schedule: isKept || !form.schedule ? undefined : buildSchedule(form.schedule, form.timeZone),
      target: { payload: { kind: 'message', text: prompt }, execution_mode },
      metadata: { conversation_title: job.metadata.conversation_title, agent_config },
      state: { max_retries: job.state.max_retries, queue_enabled },
    },
  });
}

/**
 * A custom schedule is described by its own expression, as is one for which no wording is found.
 */
function buildSchedule(choice: ScheduleChoice, timeZone: string | undefined): CronSchedule {
  const expression = toCronExpression(choice);
  const wording = choice.frequency === 'custom' ? undefined : describeCronExpression(expression, i18n.t);
  return buildCronSchedule(expression, wording ?? expression, timeZone);
}
