import { route } from '../../base/http/route.ts';
import { createToolServer } from '../../base/tool-server/service.ts';
import type { RunningServices } from '../../running/start.ts';
import { type Clock, createAlarm, SYSTEM_CLOCK, TOLERATED_DELAY_MS } from './alarm.ts';
import type { ScheduleContext, ScheduleParts } from './parts.ts';
import { scheduleRoutes } from './routes.ts';
import type { ScheduleService } from './service.ts';
import { createScheduleStore } from './store.ts';

/** The tools that change something put it to the user themselves, so the agent need not ask first. */
const TOOL_NAMES = ['list_tasks', 'create_task', 'update_task', 'delete_task'];

/** Only the timer is there from the start. The rest is loaded when a task is due or asked for. */
export function startSchedules(
  parts: ScheduleParts & Pick<RunningServices, 'database' | 'getPort' | 'listening'>,
  clock: Clock = SYSTEM_CLOCK,
) {
  const store = createScheduleStore(parts.database);
  const stopping = new AbortController();
  const alarm = createAlarm(clock, { findNextTime: store.findNextTime, onDue: runDue, onClockSetBack: planAnew });
  const context: ScheduleContext = { ...parts, store, clock, stopping: stopping.signal, planAlarm: alarm.plan };
  let awakeSinceMs = clock.now();
  let service: Promise<ScheduleService> | undefined;

  function load(): Promise<ScheduleService> {
    service ??= import('./service.ts').then(({ createScheduleService }) => createScheduleService(context));
    return service;
  }

  async function runDue(): Promise<void> {
    const loaded = await load();
    // Read from a clock that has been set back since, it would make runs that are on time count as missed.
    if (awakeSinceMs > clock.now()) awakeSinceMs = 0;
    if (!stopping.signal.aborted) loaded.runDue(Math.max(awakeSinceMs, clock.now() - TOLERATED_DELAY_MS));
  }

  async function planAnew(): Promise<void> {
    const loaded = await load();
    if (!stopping.signal.aborted) loaded.planAnew();
  }

  function noteResume(): void {
    awakeSinceMs = clock.now();
    alarm.plan();
  }

  const tools = createToolServer({
    id: 'schedule-tools',
    name: 'scheduled-tasks',
    path: '/mcp/schedules',
    getPort: parts.getPort,
    open: async (conversationId) => (await import('./tools.ts')).createScheduleTools(context, load, conversationId),
  });
  const stopOffering = parts.sessions.addContributor(({ id, extra }) => {
    // Through a task, somebody on a chat platform could run things without being asked.
    if (extra.channel_chat_id) return undefined;
    // A chat has these tools without the skill, too: every chat offers to schedule a task, and those of the home page
    // have none.
    return { ownTools: { server: tools.grant(id), names: TOOL_NAMES } };
  });
  const stopRevoking = parts.conversations.onWillRemove(async (conversation) => {
    tools.revoke(conversation.id);
    if (store.list(conversation.id).length > 0) await (await load()).outliveConversation(conversation);
  });

  parts.listening
    .then(async () => {
      if (store.listRunning().length > 0) await load();
      alarm.plan();
    })
    .catch((error: unknown) => console.error('[schedules] The tasks could not be planned:', error));

  return {
    load,
    noteResume,
    planAlarm: alarm.plan,
    async removeTasksOf(conversationId: string): Promise<void> {
      if (store.list(conversationId).length > 0) await (await load()).removeTasksOf(conversationId);
    },
    routes: [
      ...scheduleRoutes(store.list, load),
      route('POST', '/api/cron/internal/system-resume', { access: 'desktop' }, noteResume),
      ...tools.routes,
    ],
    stop(): void {
      stopping.abort();
      alarm.stop();
      stopOffering();
      stopRevoking();
    },
  };
}
