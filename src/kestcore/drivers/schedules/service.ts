import { randomUUID } from 'node:crypto';
import type { ApiConversation } from '../../../common/records/conversation.ts';
import type { CronAgentConfig, CronJob } from '../../../common/records/cron.ts';
import { errorMessage, withoutAbsent } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import { TOLERATED_DELAY_MS } from './alarm.ts';
import { commitJob, copyAgentConfig, readAgentConfig, requireAssistant, requireJob, unattendedModeOf } from './jobs.ts';
import { checkSchedule, findNextRun, isReadable } from './next-run.ts';
import type { ScheduleContext } from './parts.ts';
import { createRuns } from './runs.ts';
import type { JobChanges, JobDraft } from './schemas.ts';

const DEFAULT_MAX_RETRIES = 3;
/** After a clock that went back by less, the times which come again do not run twice. */
const WAITED_FOR_MS = 3 * 3_600_000;
/** Whoever asks again later wants another run. */
const NAMED_RUN_MS = 5 * 60_000;
const MISSED = 'The run was missed, because the application was closed or the computer was asleep.';
const TEAM_ARCHIVED = 'The run was missed, because the team of this task is archived.';
const INTERRUPTED = 'The run was interrupted because the application stopped.';

export type ScheduleService = ReturnType<typeof createScheduleService>;

export function createScheduleService(context: ScheduleContext) {
  const { artifacts, broadcast, clock, conversations, store } = context;
  const runs = createRuns(context);
  const namedRuns = new Map<string, { run: ReturnType<typeof runs.start>; askedMs: number }>();

  // No run of this process can have begun before this service exists.
  for (const job of store.listRunning()) commitJob(context, job, { last_status: 'error', last_error: INTERRUPTED });

  /** Resolves with the kind of agent that the assistant runs on. */
  async function checkAgentConfig({ assistant_id, workspace }: CronAgentConfig = {}): Promise<string | undefined> {
    if (!assistant_id) throw new ApiError('TEAM_ASSISTANT_ID_REQUIRED', 'A scheduled task needs an assistant');
    const assistant = requireAssistant(context, assistant_id);
    if (workspace) await context.projects.checkFolder(workspace);
    return assistant.agent?.acp_backend || assistant.agent?.type;
  }

  async function create(draft: JobDraft): Promise<CronJob> {
    const { id = randomUUID(), name, description, schedule, conversation_id = '', execution_mode = 'existing' } = draft;
    checkSchedule(schedule, clock.now());
    const home = conversation_id ? conversations.get(conversation_id) : undefined;
    const agent_type = home && !draft.agent_config ? home.extra.backend : await checkAgentConfig(draft.agent_config);
    const agent_config = draft.agent_config ?? (home && copyAgentConfig(context, home, execution_mode));
    if (store.find(id)) throw new ApiError('CONFLICT', 'A scheduled task with this id exists');
    const job: CronJob = {
      id,
      name,
      description,
      enabled: true,
      schedule,
      target: { payload: { kind: 'message', text: draft.prompt }, execution_mode },
      metadata: {
        conversation_id,
        conversation_title: draft.conversation_title ?? home?.name,
        agent_type,
        agent_config,
      },
      state: {
        max_retries: draft.max_retries ?? DEFAULT_MAX_RETRIES,
        queue_enabled: draft.queue_enabled ?? false,
        next_run_at_ms: findNextRun(schedule, clock.now()),
      },
      created_by: draft.created_by ?? 'user',
    };
    if (home && execution_mode === 'existing' && !home.extra.cron_job_id) {
      conversations.patchExtra(home.id, { cron_job_id: job.id }, { announce: true });
    }
    store.save(job);
    broadcast('cron.job-created', job);
    context.planAlarm();
    return job;
  }

  async function update(id: string, changes: JobChanges): Promise<CronJob> {
    const { message, execution_mode, agent_config, conversation_title, max_retries, queue_enabled, ...own } = changes;
    if (own.schedule) checkSchedule(own.schedule, clock.now());
    const agent_type = agent_config && (await checkAgentConfig(agent_config));
    const former = requireJob(context, id);
    const job: CronJob = {
      ...former,
      ...withoutAbsent(own),
      target: {
        payload: { kind: 'message', text: message ?? former.target.payload.text },
        execution_mode: execution_mode ?? former.target.execution_mode,
      },
      metadata: { ...former.metadata, ...withoutAbsent({ agent_config, agent_type, conversation_title }) },
    };
    const kept = agent_config ? undefined : former.metadata.agent_config;
    // In a new conversation there is nobody to ask.
    if (kept && execution_mode === 'new_conversation' && former.target.execution_mode !== execution_mode) {
      job.metadata.agent_config = { ...kept, mode: unattendedModeOf(context, kept.assistant_id) };
    }
    const state: CronJob['state'] = withoutAbsent({ max_retries, queue_enabled });
    if (own.schedule || job.enabled !== former.enabled) {
      state.next_run_at_ms = job.enabled ? findNextRun(job.schedule, clock.now()) : undefined;
    }
    if (own.schedule && !isReadable(former.schedule))
      Object.assign(state, { last_status: undefined, last_error: undefined });
    if (former.enabled && !job.enabled) runs.dropQueued(id);
    const updated = commitJob(context, job, state);
    context.planAlarm();
    return updated;
  }

  /** Conversations that runs made go with the task. One that was there before stays, and so does the one that asks for it. */
  async function remove(id: string, askingId?: string): Promise<void> {
    const { metadata } = requireJob(context, id);
    const used = store.listConversations(id);
    runs.abandon(id);
    store.remove(id);
    context.planAlarm();
    broadcast('cron.job-removed', { job_id: id });
    for (const { id: usedId, isOwn } of [...used, { id: metadata.conversation_id ?? '', isOwn: false }]) {
      const conversation = conversations.find(usedId);
      if (conversation && isOwn && usedId !== askingId) await conversations.remove(usedId);
      else if (conversation?.extra.cron_job_id === id) {
        conversations.patchExtra(usedId, { cron_job_id: undefined, cronJobId: undefined }, { announce: true });
      }
    }
  }

  /** Starts the tasks whose time has come. One that was planned for `missedUntilMs` or earlier is not run late. */
  function runDue(missedUntilMs: number): void {
    const nowMs = clock.now();
    for (const job of store.listDue(nowMs)) {
      // Saved before the run begins, so that no crash can make it happen twice.
      const next = { next_run_at_ms: findNextRun(job.schedule, nowMs) };
      if (isOfArchivedTeam(job)) {
        commitJob(context, job, { ...next, last_status: 'missed', last_error: TEAM_ARCHIVED });
      } else if ((job.state.next_run_at_ms ?? 0) <= missedUntilMs) {
        commitJob(context, job, { ...next, last_status: 'missed', last_error: MISSED });
      } else if (runs.isWaiting(job.id) || (job.state.queue_enabled && runs.isWorking(job))) {
        // One of the runs that a night has held up is made up for.
        commitJob(context, job, next);
      } else {
        commitJob(context, job, next);
        runs.start(job.id).catch((error: unknown) => console.warn(`[schedules] ${job.id}: ${errorMessage(error)}`));
      }
    }
    context.planAlarm();
  }

  async function removeTasksOf(conversationId: string): Promise<void> {
    await Promise.all(store.list(conversationId).map(({ id }) => remove(id)));
  }

  /** A member's tasks can run nowhere else, so they go with it. Others begin a new conversation that is set up alike. */
  async function outliveConversation(conversation: ApiConversation): Promise<void> {
    if (conversation.extra.team_id) return removeTasksOf(conversation.id);
    for (const job of store.list(conversation.id)) {
      const agent_config = readAgentConfig(context, job, conversation);
      commitJob(context, { ...job, metadata: { ...job.metadata, agent_config } });
    }
  }

  /** After the clock was put right: what was planned by the wrong one may lie months ahead. */
  function planAnew(): void {
    for (const job of store.list()) {
      const { next_run_at_ms: planned, last_run_at_ms: lastRunMs = 0 } = job.state;
      // It runs only on demand, or nobody can tell when.
      if (!planned) continue;
      // Times of day come again, an interval just goes on.
      const isRepeated = job.schedule.kind === 'cron' && lastRunMs - clock.now() < WAITED_FOR_MS;
      let next = findNextRun(job.schedule, isRepeated ? Math.max(clock.now(), lastRunMs) : clock.now());
      if (next && lastRunMs >= next && lastRunMs - next < TOLERATED_DELAY_MS) next = findNextRun(job.schedule, next);
      if (next && next < planned) commitJob(context, job, { next_run_at_ms: next });
    }
  }

  /** Such a task rests until the team is restored. */
  function isOfArchivedTeam({ metadata }: CronJob): boolean {
    const home = conversations.find(metadata.conversation_id ?? '');
    return home?.extra.team_id !== undefined && conversations.getPlaced(home.id).isArchived;
  }

  function saveSkill(id: string, content: string): void {
    store.writeSkill(requireJob(context, id).id, content);
    for (const conversation of store.listConversations(id)) {
      for (const artifact of artifacts.list(conversation.id)) {
        const isOpen = artifact.kind === 'skill_suggest' && artifact.status === 'pending';
        if (isOpen && artifact.payload.cron_job_id === id)
          artifacts.update(conversation.id, artifact.id, { status: 'saved' });
      }
    }
  }

  /** A window whose answer was lost on the way asks again under the same name, and gets the run that it began. */
  async function runNow(id: string, name: string = randomUUID()) {
    const nowMs = clock.now();
    for (const [earlier, { askedMs }] of namedRuns) if (nowMs - askedMs > NAMED_RUN_MS) namedRuns.delete(earlier);
    const run = namedRuns.get(name)?.run ?? runs.start(requireJob(context, id).id, { isWatched: true });
    namedRuns.set(name, { run, askedMs: nowMs });
    run.catch(() => namedRuns.delete(name));
    const { conversationId, waits } = await run;
    return { conversation_id: conversationId, is_waiting: waits };
  }

  return {
    create,
    update,
    remove,
    runDue,
    planAnew,
    outliveConversation,
    removeTasksOf,
    saveSkill,
    get: (id: string) => requireJob(context, id),
    runNow,
    listConversations: (id: string) =>
      store.listConversations(id).flatMap(({ id: usedId, isOwn }) => {
        const used = conversations.find(usedId);
        return used ? { ...used, extra: { ...used.extra, is_cron_run: isOwn } } : [];
      }),
    readSkill: (id: string) => store.readSkill(requireJob(context, id).id).skill,
    deleteSkill: (id: string) => store.writeSkill(requireJob(context, id).id, undefined),
  };
}
