import { setTimeout as delay } from 'node:timers/promises';
import { normalizeLanguageCode } from '../../../common/language.ts';
import type { CronJob } from '../../../common/records/cron.ts';
import type { CronTriggerMeta } from '../../../common/records/message.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { errorMessage, hasErrorCode } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import { driveTurn, readReply } from '../../running/sessions/driven-turn.ts';
import { commitJob, readAgentConfig, requireAssistant } from './jobs.ts';
import type { ScheduleContext } from './parts.ts';
import { guideRun, readSuggestion } from './skill-suggestion.ts';

const FIRST_RETRY_MS = 1_000;
const RUN_DATE = { year: '2-digit', month: '2-digit', day: '2-digit' } as const;

/** Carries runs out, from their conversation to their outcome. */
export function createRuns(context: ScheduleContext) {
  const { artifacts, clock, conversations, sessions, stopping, store } = context;
  /** Each run that has not ended, by what stops it, with its task's id. */
  const open = new Map<AbortController, string>();
  /** The runs whose prompt waits behind another turn. */
  const queued = new Set<AbortController>();
  // One after the other, so that two first runs of a task don't each make "the" conversation.
  const inTurn = createSerialQueue();

  const stopListening = sessions.onCancelAll(() => {
    for (const run of queued) run.abort();
  });
  stopping.addEventListener('abort', stopListening);

  function isWorking({ id }: CronJob): boolean {
    if (open.values().some((jobId) => jobId === id)) return true;
    const [last] = store.listConversations(id);
    return last !== undefined && conversations.get(last.id).runtime?.is_processing === true;
  }

  /** Whether a run of this task waits behind another turn, such as one whose question nobody has answered. */
  function isWaiting(jobId: string): boolean {
    return queued.values().some((run) => open.get(run) === jobId);
  }

  /**
   * Resolves once the run's prompt is in its conversation or waits behind another turn, and rejects when it comes to
   * neither. The outcome is also recorded in the task.
   */
  async function start(jobId: string, { isWatched = false } = {}): Promise<{ conversationId: string; waits: boolean }> {
    const run = new AbortController();
    const begun = Promise.withResolvers<{ conversationId: string; waits: boolean }>();
    const signal = AbortSignal.any([run.signal, stopping]);
    open.set(run, jobId);

    function end(failure?: string): void {
      open.delete(run);
      queued.delete(run);
      const job = stopping.aborted ? undefined : store.find(jobId);
      if (!job) return;
      if (run.signal.aborted) commitJob(context, job, { last_status: 'skipped' });
      else commitJob(context, job, { last_status: failure === undefined ? 'ok' : 'error', last_error: failure });
      context.broadcast('cron.job-executed', { job_id: jobId });
    }

    inTurn(() => begin(jobId, signal))
      .then(async ({ job, conversationId }) => {
        // Whoever has asked for the run is shown its conversation, and there the agent that starts or fails to.
        if (!isWatched) await startAgent(job, conversationId, signal);
        queued.add(run);
        return converse(job, conversationId, signal, {
          onWaiting: () => begun.resolve({ conversationId, waits: true }),
          onSent() {
            queued.delete(run);
            begun.resolve({ conversationId, waits: false });
          },
        });
      })
      .then(end, (error: unknown) => {
        begun.reject(error);
        end(errorMessage(error));
      })
      .catch((error: unknown) => console.error('[schedules] The outcome of a run could not be saved:', error));
    return begun.promise;
  }

  async function begin(jobId: string, signal: AbortSignal) {
    const { id: conversationId, isOwn } = await findConversation(readJob(jobId, signal));
    if (isOwn && signal.aborted && !stopping.aborted) await conversations.remove(conversationId);
    const job = readJob(jobId, signal);
    const nowMs = clock.now();
    store.noteRun(jobId, conversationId, isOwn, nowMs);
    conversations.patchExtra(conversationId, { cron_job_id: jobId }, { announce: true });
    const keepsConversation = job.target.execution_mode === 'existing';
    const metadata = keepsConversation ? { ...job.metadata, conversation_id: conversationId } : job.metadata;
    const state = { last_run_at_ms: nowMs, last_status: 'running', last_error: undefined };
    return { job: commitJob(context, { ...job, metadata }, state), conversationId };
  }

  function readJob(id: string, signal: AbortSignal): CronJob {
    const job = signal.aborted ? undefined : store.find(id);
    if (!job) throw new ApiError('NOT_FOUND', 'The task is gone');
    return job;
  }

  async function findConversation(job: CronJob) {
    const { id, name: taskName, target, metadata } = job;
    const home = conversations.find(metadata.conversation_id ?? '');
    if (home && target.execution_mode === 'existing') {
      if (!conversations.getPlaced(home.id).isArchived) return { id: home.id, isOwn: false };
      // A member works nowhere else.
      if (home.extra.team_id)
        throw new ApiError(
          'CONVERSATION_ARCHIVED',
          'The team of this task is archived. To go on, restore it in Settings, under Archived conversations.',
        );
    }
    const config = readAgentConfig(context, job, home);
    if (!config.assistant_id) throw new ApiError('NOT_FOUND', 'The conversation of this task was deleted');
    requireAssistant(context, config.assistant_id);
    // Windows give this name too, in their language, but there may be none.
    const name = `${taskName} ${new Date(clock.now()).toLocaleDateString(normalizeLanguageCode(context.settings.getSystem().language ?? ''), RUN_DATE)}`;
    const [thought_level] = Object.values(config.config_options ?? {});
    const conversation_overrides = { model: config.model_id, permission: config.mode, thought_level };
    const created = await conversations.create(
      {
        name,
        assistant: { id: config.assistant_id, conversation_overrides },
        model: config.model,
        extra: { workspace: config.workspace, cron_job_id: id },
      },
      // An archived conversation's files are what its task goes on with.
      { isUsersChoice: false, besideId: target.execution_mode === 'existing' ? home?.id : undefined },
    );
    // Named as by the user, so that the agent's titles leave it alone.
    conversations.update(created.id, { name, name_source: 'user', merge_extra: false });
    return { id: created.id, isOwn: true };
  }

  /** Resolves with the reason when the turn failed. */
  async function converse(
    job: CronJob,
    conversationId: string,
    signal: AbortSignal,
    { onWaiting, onSent }: { onWaiting(): void; onSent(): void },
  ) {
    const trigger = { cron_job_id: job.id, cron_job_name: job.name };
    const cronMeta: CronTriggerMeta = { source: 'cron', ...trigger, triggered_at: clock.now() };
    const guidance = guideRun(job.name, store.readSkill(job.id));
    const { outcome, turnId } = await driveTurn(
      sessions,
      conversationId,
      { content: job.target.payload.text, origin: 'schedule', cronMeta, guidance },
      {
        signal,
        onWaiting,
        onBegin({ messageId }) {
          onSent();
          const atMs = context.messages.get(conversationId, messageId).created_at - 1;
          artifacts.add(conversationId, { kind: 'cron_trigger', status: 'active', payload: trigger }, atMs);
        },
      },
    );
    if (outcome.state === 'error') return outcome.error.message;
    await offerSkill(job, conversationId, turnId);
    return undefined;
  }

  /** Only the start is tried again: a turn that failed half-way may have done things that must not happen twice. */
  async function startAgent(job: CronJob, conversationId: string, signal: AbortSignal): Promise<void> {
    for (let retry = 0; ; retry += 1) {
      try {
        await sessions.ensure(conversationId);
        return;
      } catch (error) {
        if (!hasErrorCode(error, 'BAD_GATEWAY') || !job.state.max_retries) throw error;
        // The turn makes the last attempt, and puts its failure into the conversation, where the user looks for it.
        if (retry + 1 >= job.state.max_retries) return;
        await delay(FIRST_RETRY_MS * 2 ** retry, undefined, { signal });
      }
    }
  }

  async function offerSkill({ id, name }: CronJob, conversationId: string, turnId: string): Promise<void> {
    const suggestion = await readSuggestion(readReply(context.messages, conversationId, turnId), name);
    if (!suggestion || store.readSkill(id).skill || !conversations.find(conversationId)) return;
    const payload = { cron_job_id: id, ...suggestion };
    artifacts.add(conversationId, { kind: 'skill_suggest', status: 'pending', payload });
    store.noteSuggestion(id);
  }

  /** Gives up all runs of a task. A turn that has begun goes on by itself. */
  function abandon(jobId: string): void {
    for (const [run, id] of open) if (id === jobId) run.abort();
  }

  function dropQueued(jobId: string): void {
    for (const run of queued) if (open.get(run) === jobId) run.abort();
  }

  return { start, isWorking, isWaiting, abandon, dropQueued };
}
