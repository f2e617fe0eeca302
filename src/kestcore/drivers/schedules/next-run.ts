import { Cron } from 'croner';
import type { CronSchedule } from '../../../common/records/cron.ts';
import { errorMessage } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';

/** The first time after `afterMs`; nothing for a task that runs only on demand. */
export function findNextRun(schedule: CronSchedule, afterMs: number): number | undefined {
  if (schedule.kind === 'every') return afterMs + schedule.everyMs;
  const { expr, tz } = schedule;
  if (expr === '') return undefined;
  try {
    const cron = new Cron(expr, { timezone: tz || undefined, mode: '5-part' });
    // In the hour that comes twice when summer time ends, the library may name a time of its first passing.
    let next = cron.nextRun(new Date(afterMs));
    while (next && next.getTime() <= afterMs) next = cron.nextRun(next);
    return next?.getTime();
  } catch (cause) {
    throw unusable(expr, errorMessage(findZoneError(tz) ?? cause), cause);
  }
}

/** The library says confusingly that there is no such time zone. To look for it takes half as long as to plan a task. */
function findZoneError(timeZone: string | undefined): unknown {
  try {
    new Intl.DateTimeFormat('en', { timeZone: timeZone || undefined });
  } catch (error) {
    return error;
  }
}

export function checkSchedule(schedule: CronSchedule, nowMs: number): void {
  if (schedule.kind === 'every' || schedule.expr === '') return;
  // The library would also take a date, or a nickname such as "@daily".
  if (schedule.expr.split(/\s+/).length !== 5) throw unusable(schedule.expr, 'A cron expression has five fields');
  if (findNextRun(schedule, nowMs) === undefined) throw unusable(schedule.expr, 'Its time never comes');
}

/** A former installation took other expressions. */
export function isReadable(schedule: CronSchedule): boolean {
  try {
    findNextRun(schedule, 0);
    return true;
  } catch {
    return false;
  }
}

function unusable(expr: string, reason: string, cause?: unknown): ApiError {
  return new ApiError('BAD_REQUEST', `The schedule "${expr}" cannot be used: ${reason}`, { cause });
}
