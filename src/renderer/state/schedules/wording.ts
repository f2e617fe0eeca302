/*
 * Puts schedules, run times and the names of runs into the reader's words. A cron expression is
 * first matched against a few common forms; any other falls back to the description stored with
 * the task. A foreign time zone is added in brackets, so that the hour isn't taken for a local
 * one.
 */
import type { CronJob } from '../../../common/records/cron.ts';
import { formatDate, formatDateTime } from '../../base/language/format.ts';
import { getForeignTimeZone } from './time-zone.ts';

type Translate = (key: string, values: Record<string, string>) => string;

const HOUR_MS = 3_600_000;
const WEEKDAYS = ['monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday', 'sunday'];

/** A sentence for the common forms of a cron expression; nothing for any other. */
export function describeCronExpression(expression: string | undefined, t: Translate): string | undefined {
  if (!expression) return t('cron.page.scheduleDesc.manual', {});
  // The empty defaults let a short expression reach the checks below and end as undefined. Lower
  // case makes "FRI" match "fri".
  const [minute = '', hour = '', dayOfMonth, month, dayOfWeek] = expression.trim().toLowerCase().split(/\s+/);
  if (dayOfMonth !== '*' || month !== '*') return undefined;
  if (minute === '0' && hour === '*' && dayOfWeek === '*') return t('cron.page.scheduleDesc.hourly', {});
  // A step, list or range is no time of day, and would read "Every day at */2:00".
  if (!/^\d+$/.test(minute) || !/^\d+$/.test(hour)) return undefined;

  // "5 7 * * *" gives hour "7" and minute "5", padded to "07:05".
  const time = `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`;
  if (dayOfWeek === '*') return t('cron.page.scheduleDesc.dailyAt', { time });
  if (dayOfWeek === 'mon-fri') return t('cron.page.scheduleDesc.weekdaysAt', { time });
  // Only three-letter names match: "fri" finds "friday", while "5" or "mon,wed" finds nothing and
  // leaves the wording to the caller.
  const day = WEEKDAYS.find((name) => name.slice(0, 3) === dayOfWeek);
  return day && t('cron.page.scheduleDesc.weeklyAt', { day: t(`cron.page.weekday.${day}`, {}), time });
}

export function describeCronSchedule({ schedule }: Pick<CronJob, 'schedule'>, t: Translate): string {
  // Of the fixed intervals, only 3,600,000 ms has a sentence, the same one as for "0 * * * *".
  if (schedule.kind === 'every')
    return schedule.everyMs === HOUR_MS ? t('cron.page.scheduleDesc.hourly', {}) : schedule.description;
  const wording = describeCronExpression(schedule.expr, t) ?? schedule.description;
  const timeZone = getForeignTimeZone(schedule);
  return timeZone ? `${wording} (${timeZone})` : wording;
}

export function formatCronTime(time: number | undefined, locale: string): string {
  // Zero counts as no time and gives a dash, as undefined does.
  return time ? formatDateTime(time, locale) : '-';
}

export function buildDatedName(name: string, date: number | Date, locale: string): string {
  return `${name.trim()} ${formatDate(date, locale, { year: '2-digit', month: '2-digit', day: '2-digit' })}`;
}
