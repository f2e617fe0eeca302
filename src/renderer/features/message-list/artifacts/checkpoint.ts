import { QUOTA_PER_CREDIT } from '../../../../common/api/account.ts';
import type { TaskCheckpoint } from '../../../../common/records/conversation.ts';
import { isRecord } from '../../../../common/values.ts';

const FINISHED_JOB_STATUSES = ['completed', 'success', 'succeeded'];

/** A text of `conversation.taskSurface` with its values. */
interface Line {
  key: string;
  values?: Record<string, string | number>;
}

/** What a paused task has done and used so far. */
export function describeCheckpoint(checkpoint: TaskCheckpoint): Line[] {
  const { completed_operations = [], media_jobs = [], deliverable_ids = [], reserved_quota } = checkpoint;
  const { model_calls_used: used, model_calls_remaining: remaining } = checkpoint;
  const media = media_jobs.filter(isFinishedJob).length;
  const lines: Line[] = [
    {
      key: 'pausedSummary',
      values: { operations: completed_operations.length, media, deliverables: deliverable_ids.length },
    },
  ];
  if (typeof used === 'number' && typeof remaining === 'number') {
    lines.push({ key: 'modelCalls', values: { used, remaining } });
  }
  if (typeof reserved_quota === 'number') {
    lines.push({ key: 'reservedCredits', values: { credits: (reserved_quota / QUOTA_PER_CREDIT).toFixed(2) } });
  }
  if (checkpoint.next_stage === 'continue_from_receipts') lines.push({ key: 'nextStage' });
  return lines;
}

function isFinishedJob(job: unknown): boolean {
  return isRecord(job) && FINISHED_JOB_STATUSES.includes(String(job.status).toLowerCase());
}
