/*
 * Checks from a table that a cron expression is read into the expected controls and written back
 * with the same meaning. Each row becomes a test of its own, so a failure names its expression.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readScheduleChoice, toCronExpression } from './expressions.ts';

const advanced = { frequency: 'custom', custom: { mode: 'advanced' } };

// Only the listed properties are compared. The third entry is needed where writing changes the
// spelling, as with "sat" becoming "SAT"; elsewhere the text must return unchanged. A step of 7
// minutes or a day 32 falls back to the advanced pattern.
for (const [expression, expected, written = expression] of [
  ['', { frequency: 'manual' }],
  ['0 * * * *', { frequency: 'hourly' }],
  ['5 9 * * *', { frequency: 'daily', time: '09:05' }],
  ['0 7 * * MON-FRI', { frequency: 'weekdays', time: '07:00' }],
  ['0 7 * * mon-fri', { frequency: 'weekdays' }, '0 7 * * MON-FRI'],
  ['30 18 * * sat', { frequency: 'weekly', weekday: 'SAT', time: '18:30' }, '30 18 * * SAT'],
  ['*/15 * * * *', { custom: { mode: 'interval', interval: 15, intervalUnit: 'minutes' } }],
  ['0 */6 * * *', { custom: { mode: 'interval', interval: 6, intervalUnit: 'hours' } }],
  ['0 9 * * MON,WED', { custom: { mode: 'weekly', weekdays: ['MON', 'WED'], time: '09:00' } }],
  ['0 9 15 * *', { custom: { mode: 'monthly', monthDay: 15 } }],
  ['30 * * * *', advanced],
  ['*/7 * * * *', advanced],
  ['0 9 32 * *', advanced],
  ['0 18 * * 1-5', advanced],
  ['*/5 * * * MON', advanced],
  ['0 9 * *', advanced],
] as const) {
  test(`"${expression}" opens in the controls that say it, and keeps its meaning when it is written again`, () => {
    const choice = readScheduleChoice(expression);
    assert.partialDeepStrictEqual(choice, expected);
    assert.equal(toCronExpression(choice), written);
  });
}
