import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import type { CronJob, CronSchedule } from '../../../common/records/cron.ts';
import { toToolResult } from '../../base/tool-server/service.ts';
import type { ScheduleContext } from './parts.ts';
import type { ScheduleService } from './service.ts';

/** Where nobody can be asked. */
const UNATTENDED = 'runs unattended, with full access';

const text = z.string().trim().min(1);
const fields = {
  name: text,
  prompt: text.describe('What to do in one run, without the timing'),
  schedule: text.describe('Five cron fields, such as "0 10 * * MON-FRI"'),
  time_zone: text.optional().describe("An IANA name; the computer's zone when left out"),
};

/** The tools of one conversation. What would run unattended, or destroy something, is put to the user first. */
export function createScheduleTools(
  context: ScheduleContext,
  load: () => Promise<ScheduleService>,
  conversationId: string,
): McpServer {
  const server = new McpServer({ name: 'scheduled-tasks', version: '1' });

  async function confirm(title: string, given: Record<string, unknown>, signal: AbortSignal): Promise<void> {
    // Of a request, a card shows only the "command" openly.
    const command = Object.entries(given).flatMap(([name, value]) => (value === undefined ? [] : `${name}: ${value}`));
    const isAllowed = await context.sessions.askUser(
      conversationId,
      { title, input: { command: command.join('\n') } },
      signal,
    );
    if (!isAllowed) throw new Error('The user did not agree. Nothing was changed.');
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
          .describe('"existing" continues this conversation'),
      },
    },
    async (input, { signal }) => {
      const conversation = context.conversations.get(conversationId);
      const execution_mode = conversation.extra.team_id ? 'existing' : input.execution_mode;
      // The user may sit at another computer than this one, in another zone.
      const { time_zone = getTimeZone() } = input;
      const task = { ...input, time_zone, execution_mode };
      const place = execution_mode === 'existing' ? 'runs in this conversation, with its permissions' : UNATTENDED;
      await confirm(`Create a scheduled task, which ${place}`, task, signal);
      const job = await (await load()).create({
        name: input.name,
        prompt: input.prompt,
        schedule: toSchedule(input.schedule, time_zone),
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
      const manner = former.target.execution_mode === 'new_conversation' ? `, which ${UNATTENDED}` : '';
      await confirm(`Change the scheduled task "${former.name}"${manner}`, changes, signal);
      const { name, prompt, enabled, time_zone } = changes;
      const kept = former.schedule.kind === 'cron' ? former.schedule : undefined;
      const expression = changes.schedule ?? (time_zone && kept?.expr);
      const schedule = expression ? toSchedule(expression, time_zone ?? kept?.tz) : undefined;
      return toToolResult(summarize(await service.update(id, { name, message: prompt, enabled, schedule })));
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
      await confirm(
        'Delete a scheduled task and the conversations of its runs, except this one',
        { name: service.get(id).name },
        signal,
      );
      await service.remove(id, conversationId);
      return toToolResult({ deleted: id });
    },
  );
  return server;
}

function getTimeZone(): string {
  // Node.js looks at the system's zone only once, and then whenever this variable changes. A laptop travels.
  if (!process.env.TZ) delete process.env.TZ;
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}

function toSchedule(expr: string, tz = getTimeZone()): CronSchedule {
  return { kind: 'cron', expr, tz, description: expr };
}

function summarize({ id, name, enabled, schedule, target, state }: CronJob) {
  const { next_run_at_ms, last_status, last_error } = state;
  const next_run = next_run_at_ms && new Date(next_run_at_ms).toISOString();
  const { payload, execution_mode } = target;
  return { id, name, enabled, schedule, prompt: payload.text, execution_mode, next_run, last_status, last_error };
}
