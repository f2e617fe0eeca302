import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { CronJob, CronSchedule } from '../../../common/records/cron.ts';
import { getLocalTimeZone } from '../../../common/time-zone.ts';

const repairs = new Map<string, Promise<CronJob>>();
let bootRepair: Promise<CronJob[]> | undefined;

/** The zone in which a schedule names a time of day, when that is not the reader's own. */
export function getForeignTimeZone(schedule: CronSchedule): string | undefined {
  if (schedule.kind !== 'cron' || !schedule.tz) return undefined;
  const [, ...hourAndDays] = schedule.expr.trim().split(/\s+/);
  if (hourAndDays.length !== 4 || hourAndDays.every((field) => field === '*')) return undefined;
  return toKnownTimeZone(schedule.tz) === getLocalTimeZone() ? undefined : schedule.tz;
}

/** Some zones have several names. One that this runtime doesn't know stays as it is. */
function toKnownTimeZone(timeZone: string): string {
  try {
    return new Intl.DateTimeFormat('en', { timeZone }).resolvedOptions().timeZone;
  } catch {
    return timeZone;
  }
}

export function buildCronSchedule(expr: string, description: string, tz = getLocalTimeZone()): CronSchedule {
  return { kind: 'cron', expr, tz, description };
}

/** Gives a task without a time zone the local one. The task comes back as it was when that fails. */
export async function repairCronJobTimeZone(job: CronJob): Promise<CronJob> {
  const { id, schedule } = job;
  if (schedule.kind !== 'cron' || !schedule.expr.trim() || schedule.tz?.trim()) return job;
  const repair =
    repairs.get(id) ??
    ipcBridge.cron.updateJob
      .invoke({ job_id: id, updates: { schedule: { ...schedule, tz: getLocalTimeZone() } } })
      .catch((error) => {
        console.error('[cron] Failed to repair missing schedule timezone:', error);
        return job;
      })
      .finally(() => repairs.delete(id));
  repairs.set(id, repair);
  return repair;
}

export function repairCronJobTimeZones(jobs: readonly CronJob[]): Promise<CronJob[]> {
  return Promise.all(jobs.map(repairCronJobTimeZone));
}

export function repairCronTimeZonesOnBoot(): Promise<CronJob[]> {
  bootRepair ??= ipcBridge.cron.listJobs
    .invoke()
    .then((jobs) => repairCronJobTimeZones(jobs ?? []))
    .catch((error) => {
      console.error('[cron] Failed to repair cron job timezones during app bootstrap:', error);
      return [];
    })
    .finally(() => {
      bootRepair = undefined;
    });
  return bootRepair;
}
