/**
 * Translates between cron expressions of five fields and the choices that the schedule controls
 * hold. readScheduleChoice tries the presets first and fills the custom form only for what they
 * cannot say; text that this form cannot say either is kept as it is in its advanced mode.
 * toCronExpression goes the other way. An empty expression stands for a manual schedule in both
 * directions.
 */
export const WEEKDAY_OPTIONS = ['monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday', 'sunday'].map(
  (name) => ({ name, value: name.slice(0, 3).toUpperCase() }),
);
/**
 * Each value divides 60, so the gap stays even across the hour: 20 runs at 0, 20 and 40, while 25
 * would run at 0, 25 and 50 and again ten minutes later.
 */
export const MINUTE_INTERVALS = [1, 2, 3, 5, 10, 15, 20, 30];
export const HOUR_INTERVALS = [1, 2, 3, 4, 6, 8, 12];
export const MONTH_DAYS = Array.from({ length: 31 }, (_, index) => index + 1);
export const FREQUENCIES = ['manual', 'hourly', 'daily', 'weekdays', 'weekly', 'custom'] as const;

/**
 * Every default form holds this same array, so a change of days must build a new one, not push
 * into it.
 */
const DEFAULT_CUSTOM_WEEKDAYS = ['MON', 'TUE', 'WED', 'THU', 'FRI'];
const DEFAULT_TIME = '09:00';
const DAY_LIST = /^[a-z]{3}(,[a-z]{3})+$/i;

export interface SchedulePreset {
  frequency: (typeof FREQUENCIES)[number];
  /** HH:MM */
  time: string;
  weekday: string;
}

export interface CustomScheduleForm {
  mode: 'interval' | 'daily' | 'weekly' | 'monthly' | 'advanced';
  interval: number;
  intervalUnit: 'minutes' | 'hours';
  time: string;
  /** Never empty. */
  weekdays: string[];
  monthDay: number;
  advancedExpression: string;
}

/** All that the controls of a schedule hold. */
export interface ScheduleChoice extends SchedulePreset {
  custom: CustomScheduleForm;
}

export function createDefaultScheduleForm(): CustomScheduleForm {
  return {
    mode: 'interval',
    interval: 5,
    intervalUnit: 'minutes',
    time: DEFAULT_TIME,
    weekdays: DEFAULT_CUSTOM_WEEKDAYS,
    monthDay: 1,
    advancedExpression: '',
  };
}

export function readScheduleChoice(expression: string): ScheduleChoice {
  const preset = parseCronPreset(expression);
  const custom = preset.frequency === 'custom' ? formFromCronExpression(expression) : createDefaultScheduleForm();
  return { ...preset, custom };
}

export function toCronExpression({ frequency, time, weekday, custom }: ScheduleChoice): string {
  switch (frequency) {
    case 'manual':
      return '';
    case 'hourly':
      return '0 * * * *';
    case 'daily':
      return at(time, '* * *');
    case 'weekdays':
      return at(time, '* * MON-FRI');
    case 'weekly':
      return at(time, `* * ${weekday}`);
    case 'custom':
      return cronExpressionFromForm(custom);
  }
}

function cronExpressionFromForm(form: CustomScheduleForm): string {
  switch (form.mode) {
    case 'interval':
      return form.intervalUnit === 'minutes' ? `*/${form.interval} * * * *` : `0 */${form.interval} * * *`;
    case 'daily':
      return at(form.time, '* * *');
    case 'weekly':
      return at(form.time, `* * ${form.weekdays.join(',')}`);
    case 'monthly':
      return at(form.time, `${form.monthDay} * *`);
    case 'advanced':
      return form.advancedExpression.trim();
  }
}

function formFromCronExpression(expression: string): CustomScheduleForm {
  const form = createDefaultScheduleForm();
  const minutes = MINUTE_INTERVALS.find((step) => expression === `*/${step} * * * *`);
  if (minutes) return { ...form, interval: minutes };
  const hours = HOUR_INTERVALS.find((step) => expression === `0 */${step} * * *`);
  if (hours) return { ...form, interval: hours, intervalUnit: 'hours' };

  // Without a match all four are empty strings, which fail both tests below and lead to the
  // advanced mode. "30 8 15 * *" gives day 15 at 08:30, a monthly form.
  const [, minute = '', hour = '', day = '', days = ''] =
    /^(\d\d?) (\d\d?) (\*|\d\d?) \* (\S+)$/.exec(expression) ?? [];
  const time = toTime(hour, minute);
  const weekdays = day === '*' && DAY_LIST.test(days) ? days.toUpperCase().split(',').filter(isWeekday) : [];
  if (weekdays.length > 0) return { ...form, mode: 'weekly', weekdays, time };
  if (days === '*' && MONTH_DAYS.includes(Number(day)))
    return { ...form, mode: 'monthly', monthDay: Number(day), time };
  return { ...form, mode: 'advanced', advancedExpression: expression };
}

/** What no preset says exactly is custom: shown as a preset, it would seem to run at other times than it does. */
function parseCronPreset(expression: string): SchedulePreset {
  const preset = { time: DEFAULT_TIME, weekday: 'MON' };
  if (!expression) return { ...preset, frequency: 'manual' };
  const [minute = '', hour = '', day, month, days = ''] = expression.trim().split(/\s+/);
  const custom = { ...preset, frequency: 'custom' } as const;
  if (day !== '*' || month !== '*') return custom;
  // Only minute 0 counts as hourly. "15 * * * *" goes on to the time "0*:15", which the pattern
  // below refuses, and becomes custom.
  if (minute === '0' && hour === '*' && days === '*') return { ...preset, frequency: 'hourly' };

  const time = toTime(hour, minute);
  if (!/^([01]\d|2[0-3]):[0-5]\d$/.test(time)) return custom;
  const weekday = days.toUpperCase();
  if (weekday === 'MON-FRI') return { ...preset, time, frequency: 'weekdays' };
  if (isWeekday(weekday)) return { time, weekday, frequency: 'weekly' };
  return days === '*' ? { ...preset, time, frequency: 'daily' } : custom;
}

/**
 * Number drops leading zeros, so "09:05" with "* * *" becomes "5 9 * * *"; toTime pads them again
 * on the way back.
 */
function at(time: string, days: string): string {
  const [hour, minute] = time.split(':').map(Number);
  return `${minute} ${hour} ${days}`;
}

function toTime(hour: string, minute: string): string {
  return `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`;
}

function isWeekday(day: string): boolean {
  return WEEKDAY_OPTIONS.some(({ value }) => value === day);
}
