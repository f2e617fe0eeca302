/*
 * Turns one row of an old schedule table into a current cron job and stores it. The row is parsed,
 * its id checked, and its schedule, conversation and assistant resolved before the first write, so
 * a row refused on the way leaves nothing in the store. An expression that parses but cannot be
 * planned does not refuse the row: planRun puts the error into the job's state instead.
 */
import { z } from 'zod';
import type { CronJob, CronSchedule } from '../../../common/records/cron.ts';
import { errorMessage } from '../../../common/values.ts';
import { findNextRun } from '../schedules/next-run.ts';
import { createScheduleStore } from '../schedules/store.ts';
import { flag, fromJson, record, text, time, UnusableRowError } from './fields.ts';
import type { LegacyParts } from './parts.ts';

const jobSchema = z.object({
  id: z.string(),
  name: z.string(),
  description: text,
  enabled: flag,
  schedule_kind: z.enum(['at', 'every', 'cron']),
  schedule_value: z.string(),
  schedule_tz: text,
  schedule_description: z.string(),
  payload_message: z.string(),
  conversation_id: text,
  conversation_title: text,
  agent_type: z.string(),
  agent_config: fromJson(
    record({ name: text, assistant_id: text, backend: text, mode: text, model_id: text, workspace: text }),
  ),
  execution_mode: text,
  created_by: z.enum(['user', 'agent']).catch('user'),
  last_run_at: time,
  last_status: text,
  last_error: text,
  max_retries: time,
  skill_content: text,
});

export function createScheduleImport({ assistants, conversations, database }: LegacyParts) {
  const store = createScheduleStore(database);
  return function addJob(row: unknown): void {
    const old = jobSchema.parse(row);
    const {
      id,
      name,
      description,
      enabled,
      created_by,
      agent_type,
      conversation_title,
      last_status,
      last_error,
      max_retries,
    } = old;
    if (store.find(id)) throw new UnusableRowError('its id is taken');
    const schedule = toSchedule(old);
    const conversation = conversations.find(old.conversation_id ?? '');
    // The backend falls back to agent_type when the config has none, and is taken out of the
    // config that is stored.
    const { backend = agent_type, ...config } = old.agent_config;
    // An assistant named in the config wins. Otherwise it is the first generated one whose agent
    // has this backend, and the id stays undefined when none matches.
    config.assistant_id ??= assistants
      .list()
      .find(({ source, agent }) => source === 'generated' && (agent?.acp_backend || agent?.type) === backend)?.id;
    // Runs in new conversations work where the old one did, and the engine needs to be told its model.
    if (conversation?.extra.custom_workspace) config.workspace ??= conversation.extra.workspace;
    const model = (conversation?.type === 'kestrix' && conversation.model) || undefined;
    // A conversation that can only be read takes no further run.
    const goesOn =
      old.execution_mode !== 'new_conversation' && (conversation?.type === 'acp' || conversation?.type === 'kestrix');
    // In state, planRun is spread last: an unreadable expression replaces the old last_status and
    // last_error, while a readable one only adds next_run_at_ms. A disabled job is not planned at
    // all.
    const job: CronJob = {
      id,
      name,
      description,
      enabled,
      created_by,
      schedule,
      target: {
        payload: { kind: 'message', text: old.payload_message },
        execution_mode: goesOn ? 'existing' : 'new_conversation',
      },
      metadata: {
        conversation_id: conversation?.id ?? '',
        conversation_title,
        agent_type,
        agent_config: { ...config, model },
      },
      state: {
        max_retries,
        last_status,
        last_error,
        last_run_at_ms: old.last_run_at,
        ...(enabled ? planRun(schedule) : {}),
      },
    };
    store.save(job);
    store.writeSkill(id, old.skill_content);
    // A job that has never run is noted at the time its conversation was last modified.
    if (conversation) store.noteRun(id, conversation.id, false, old.last_run_at ?? conversation.modified_at);
  };
}

function toSchedule({
  schedule_kind,
  schedule_value,
  schedule_tz,
  schedule_description: description,
}: z.infer<typeof jobSchema>): CronSchedule {
  if (schedule_kind === 'cron') return { kind: 'cron', expr: schedule_value, tz: schedule_tz, description };
  // The value is a length in milliseconds: "60000" gives 60000, while "0", "-5" or "abc" throws
  // and so refuses the row.
  if (schedule_kind === 'every')
    return { kind: 'every', everyMs: z.coerce.number().positive().parse(schedule_value), description };
  // As an expression, a date names that one moment.
  const at = z.coerce.date().parse(Number(schedule_value) || schedule_value);
  // The value is epoch milliseconds or a date text: "1000" becomes 1970-01-01T00:00:01.000Z. The
  // zone must be UTC, since toISOString writes UTC.
  return { kind: 'cron', expr: at.toISOString(), tz: 'UTC', description };
}

/** A task whose expression cannot be read is kept as failing, for its owner to mend. */
function planRun(schedule: CronSchedule): CronJob['state'] {
  // Without the catch, the error would leave addJob before store.save, and the task would not be
  // imported.
  try {
    return { next_run_at_ms: findNextRun(schedule, Date.now()) };
  } catch (error) {
    return { last_status: 'error', last_error: errorMessage(error) };
  }
}
