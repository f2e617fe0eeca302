import type { TaskReceipt, TaskRequest } from '../../../common/managed-account.ts';
import { logFailure } from '../../base/log/failures.ts';
import { type Budget, Refusal, type Upstream } from './upstream.ts';

export interface Task extends TaskRequest {
  budget: Budget;
  callsUsed: number;
  refusal?: string;
  /** The last known status of its media jobs, by their ids. */
  mediaJobs: Map<string, string>;
}

/** The work that may spend credits now, each piece with the budget that the service has reserved for it. */
export function createTasks(upstream: Upstream, onBalanceChanged: () => void) {
  const tasks = new Map<string, Task>();
  const pending = new Set<Promise<unknown>>();

  function track<Result>(work: Promise<Result>): Promise<Result> {
    pending.add(work);
    return work.finally(() => pending.delete(work));
  }

  async function open(request: TaskRequest): Promise<void> {
    const budget = await upstream.openBudget(request);
    tasks.set(request.id, { ...request, budget, callsUsed: 0, mediaJobs: new Map() });
  }

  function require(id: string): Task {
    const task = tasks.get(id);
    if (!task) throw new Refusal('task_run_not_authorized');
    return task;
  }

  async function release({ id, budget, callsUsed, refusal, mediaJobs }: Task): Promise<TaskReceipt> {
    tasks.delete(id);
    // The service lets a budget lapse that nobody releases.
    await track(upstream.releaseBudget(budget.id)).catch(logFailure('[Orvel] Failed to release a task budget:'));
    onBalanceChanged();
    return {
      refusal,
      model_calls_used: callsUsed,
      model_calls_remaining: budget.model_calls - callsUsed,
      reserved_quota: budget.reserved_quota,
      media_jobs: [...mediaJobs].map(([jobId, status]) => ({ id: jobId, status })),
    };
  }

  return {
    require,
    open: (request: TaskRequest) => track(open(request)),
    release: (id: string) => release(require(id)),
    findOf: (conversationId: string) => [...tasks.values()].findLast((task) => task.conversationId === conversationId),
    /** Releases all tasks, also those that are being opened or released just now. */
    async releaseAll(): Promise<void> {
      await Promise.allSettled(pending);
      await Promise.all([...tasks.values()].map(release));
    },
  };
}
