/*
 * Gives the agent of one conversation four tools to list, create, change and delete scheduled
 * tasks. Listing reads the store directly, while the others load the service. Each of those three
 * describes its effect to the user through `confirm` and touches the task only after consent.
 * Times pass through `toSchedule`, which checks them before the question, and `inZone`, which
 * settles the zone after the answer.
 */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import type { CronJob, CronSchedule } from '../../../common/records/cron.ts';
import { toToolResult } from '../../../common/tool-result.ts';
import { withoutAbsent } from '../../../common/values.ts';
import type { Consent, Question } from '../../running/sessions/service.ts';
import { waitsForApproval } from './jobs.ts';
import { checkSchedule } from './next-run.ts';
import type { ScheduleContext } from './parts.ts';
import type { ScheduleService } from './service.ts';

/**
 * Trimming comes before the length check, so a text of mere blanks is refused.
 */
const text = z.string().trim().min(1);
const fields = {
  name: text,
  prompt: text.describe('What to do in one run, without the timing'),
  schedule: text.describe('Five cron fields, such as "0 10 * * MON-FRI"'),
  time_zone: text.optional().describe("An IANA name; the user's own zone when left out"),
};

/** The tools of one conversation. What would run unattended, or destroy something, is put to the user first. */
export function createScheduleTools(
  context: ScheduleContext,
  load: () => Promise<ScheduleService>,
  conversationId: string,
): McpServer {
  const server = new McpServer({ name: 'scheduled-tasks', version: '1' });

  // Throws on a refusal, so whatever follows the call runs only with consent, and the agent gets
  // the message as the error of its tool call. The consent may carry the user's time zone.
  async function confirm(question: Question, signal: AbortSignal): Promise<Consent> {
    const input = withoutAbsent(question.input);
    const consent = await context.sessions.askUser(conversationId, { ...question, input }, signal);
    if (!consent) throw new Error('The user did not agree. Nothing was changed.');
    return consent;
  }

  server.registerTool(
    'list_tasks',
    { description: 'List the scheduled tasks with their state.', annotations: { readOnlyHint: true } },
    () => toToolResult(context.store.list().map(summarize)),
  );

  server.registerTool(
    'create_task',
    {
      description: 'Schedule a prompt that is run regularly. The user is asked to confirm.',
      inputSchema: {
        ...fields,
        execution_mode: z
          .enum(['existing', 'new_conversation'])
          .default('existing')
          .describe(
            '"existing" continues this conversation, and each run pays for reading all former ones: choose it only for what needs them. "new_conversation" starts afresh',
          ),
      },
    },
    async (input, { signal }) => {
      const conversation = context.conversations.get(conversationId);
      // A conversation of a team is always continued: even if the agent asks for
      // "new_conversation", the task gets "existing". The question below shows this mode, not the
      // one asked for.
      const execution_mode = conversation.extra.team_id ? 'existing' : input.execution_mode;
      const { name, prompt } = input;
      const waits = waitsForApproval(context, execution_mode, conversationId);
      // Checked before the question, so that a wrong expression goes back to the agent without
      // troubling the user.
      const schedule = toSchedule(input.schedule, input.time_zone);
      const question = { name, schedule, prompt, execution_mode, waits };
      const { timeZone } = await confirm(
        { tool: 'create_task', title: 'Create a scheduled task', input: question },
        signal,
      );
      const job = await (await load()).create({
        name,
        prompt,
        schedule: inZone(schedule, timeZone),
        conversation_id: conversationId,
        created_by: 'agent',
        execution_mode,
      });
      return toToolResult(summarize(job));
    },
  );

  server.registerTool(
    'update_task',
    {
      description: 'Change, pause or resume a scheduled task. The user is asked to confirm.',
      inputSchema: { ...z.object(fields).partial().shape, id: text, enabled: z.boolean().optional() },
    },
    async ({ id, ...changes }, { signal }) => {
      const service = await load();
      const former = service.get(id);
      const { name, prompt, enabled, time_zone } = changes;
      const kept = former.schedule.kind === 'cron' ? former.schedule : undefined;
      // A new zone alone still needs an expression to go with it, so the former one is taken: "0
      // 10 * * *" with only `time_zone` "Asia/Tokyo" becomes ten o'clock there. A new expression
      // alone keeps the former zone. With neither, as when only the name changes, `schedule` stays
      // undefined.
      const expression = changes.schedule ?? (time_zone && kept?.expr);
      const schedule = expression ? toSchedule(expression, time_zone ?? kept?.tz) : undefined;
      // The mode and the conversation come from the stored task, since this tool offers no way to
      // change them.
      const waits = waitsForApproval(context, former.target.execution_mode, former.metadata.conversation_id);
      const title = `Change the scheduled task "${former.name}"`;
      const input = { task: former.name, name, schedule, prompt, enabled, waits };
      const { timeZone } = await confirm({ tool: 'update_task', title, input }, signal);
      const changed = { name, message: prompt, enabled, schedule: schedule && inZone(schedule, timeZone) };
      return toToolResult(summarize(await service.update(id, changed)));
    },
  );

  server.registerTool(
    'delete_task',
    {
      description: 'Delete a scheduled task and the conversations that its runs made. The user is asked to confirm.',
      inputSchema: { id: text },
      annotations: { destructiveHint: true },
    },
    async ({ id }, { signal }) => {
      const service = await load();
      // Found out before the question, because the user must know whether files go too. The
      // conversation that asks is left out, as it is spared by the removal below.
      const takesFiles = service
        .listConversations(id)
        .some(({ id: runId, extra }) => extra.is_cron_run && extra.is_temporary_workspace && runId !== conversationId);
      const title = `Delete a scheduled task and the conversations of its runs, except this one${takesFiles ? ', with the files kept there' : ''}`;
      await confirm({ tool: 'delete_task', title, input: { task: service.get(id).name, takesFiles } }, signal);
      await service.remove(id, conversationId);
      return toToolResult({ deleted: id });
    },
  );
  return server;
}

/**
 * A zone set through TZ is left in place and wins over that of the system.
 */
function getTimeZone(): string {
  // Node.js looks at the system's zone only once, and then whenever this variable changes. A laptop travels.
  if (!process.env.TZ) delete process.env.TZ;
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}

/** Without a zone, it means that of whoever reads it. Throws when there is no such time. */
function toSchedule(expr: string, tz: string | undefined) {
  // `tz` may still be undefined here. It is filled in by `inZone` only after the user has
  // answered.
  const schedule = { kind: 'cron', expr, tz, description: expr } as const;
  checkSchedule(schedule, Date.now());
  return schedule;
}

/** The user may sit at another computer than this one, in another zone. */
function inZone(schedule: ReturnType<typeof toSchedule>, userZone = getTimeZone()): CronSchedule {
  // The zone that was asked for comes first, then that of the user's answer, then this computer's.
  // Without `tz` and with an answer from "Europe/Paris", the task runs by Paris time.
  return { ...schedule, tz: schedule.tz ?? userZone };
}

function summarize({ id, name, enabled, schedule, target, state }: CronJob) {
  const { next_run_at_ms, last_status, last_error } = state;
  // Turns 1700000000000 into "2023-11-14T22:13:20.000Z". Without a next time it stays undefined,
  // and JSON leaves the field out.
  const next_run = next_run_at_ms && new Date(next_run_at_ms).toISOString();
  const { payload, execution_mode } = target;
  return { id, name, enabled, schedule, prompt: payload.text, execution_mode, next_run, last_status, last_error };
}
