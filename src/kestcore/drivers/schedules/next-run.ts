import { Cron } from 'croner';
import type { CronSchedule } from '../../../common/records/cron.ts';
import { errorMessage } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';

/** The first time after `afterMs`; nothing for a task that runs only on demand. */
export function findNextRun(schedule: CronSchedule, afterMs: number): number | undefined {
  if (schedule.kind === 'every') return afterMs + schedule.everyMs;
  if (schedule.expr === '') return undefined;
  const cron = new Cron(schedule.expr, { timezone: schedule.tz || undefined, mode: '5-part' });
  // In the hour that comes twice when summer time ends, the library may name a time of its first passing.
  let next = cron.nextRun(new Date(afterMs));
  while (next && next.getTime() <= afterMs) next = cron.nextRun(next);
  return next?.getTime();
}

export function checkSchedule(schedule: CronSchedule, nowMs: number): void {
  if (schedule.kind === 'every' || schedule.expr === '') return;
  try {
    new Intl.DateTimeFormat('en', { timeZone: schedule.tz || undefined }).format(nowMs);
    // The library would also take a date, or a nickname such as "@daily".
    if (schedule.expr.split(/\s+/).length !== 5) throw new Error('A cron expression has five fields');
    if (findNextRun(schedule, nowMs) === undefined) throw new Error('Its time never comes');
  } catch (cause) {
    throw new ApiError('BAD_REQUEST', `The schedule "${schedule.expr}" cannot be used: ${errorMessage(cause)}`, {
      cause,
    });
  }
}
