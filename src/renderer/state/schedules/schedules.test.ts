/*
 * Checks how schedules are put into words and how tasks get their time zone. The wording tests use
 * the real translations, so a changed English text breaks them. The repair test answers requests
 * with a fixed list and compares what was sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerRequests, silenceConsole } from '../../../../test/support/page-globals.ts';
import { getLocalTimeZone } from '../../../common/time-zone.ts';
import { i18n } from '../../base/language/i18n.ts';
import { buildCronSchedule, repairCronTimeZonesOnBoot } from './time-zone.ts';
import { describeCronExpression, describeCronSchedule } from './wording.ts';

silenceConsole();

// Undefined marks the forms that have no sentence: a step, an hourly run off the full hour, a day
// of the month, and an expression with only four fields. "FRI" shows that case doesn't matter.
for (const [expression, sentence] of [
  ['', 'Manual'],
  ['0 * * * *', 'Every hour'],
  ['5 7 * * *', 'Every day at 07:05'],
  ['0 9 * * mon-fri', 'Weekdays at 09:00'],
  ['0 18 * * FRI', 'Every Friday at 18:00'],
  ['0 */2 * * *', undefined],
  ['15 * * * *', undefined],
  ['0 9 1 * *', undefined],
  ['0 9 * *', undefined],
]) {
  test(`"${expression}" reads ${sentence}`, () => {
    assert.equal(
      describeCronExpression(expression, (key, values = {}) => i18n.t(key, values)),
      sentence,
    );
  });
}

test("a time of day in another zone is not read as one of the reader's own", () => {
  const describe = (expr: string, tz: string) =>
    describeCronSchedule({ schedule: { kind: 'cron', expr, tz, description: expr } }, (key, values = {}) =>
      i18n.t(key, values),
    );
  assert.equal(describe('0 9 * * *', 'Pacific/Niue'), 'Every day at 09:00 (Pacific/Niue)');
  assert.equal(describe('0 9 * * *', getLocalTimeZone()), 'Every day at 09:00');
  // An hourly task names no hour, so its zone is left out even when it is foreign.
  assert.equal(describe('0 * * * *', 'Pacific/Niue'), 'Every hour');
});

test('where the system names no time zone, a task is planned in UTC', (t) => {
  t.after(() => delete process.env.TZ);
  process.env.TZ = '';
  // Makes sure that the runtime really reports no usable zone; otherwise the next check would
  // prove nothing.
  assert.equal(Intl.DateTimeFormat().resolvedOptions().timeZone, 'Etc/Unknown');
  assert.partialDeepStrictEqual(buildCronSchedule('0 9 * * *', ''), { tz: 'UTC' });
});

test('only a task without a time zone is repaired, once, and only in its schedule', async (t) => {
  const schedule = { kind: 'cron', expr: '0 9 * * *', description: '' };
  const jobs = [
    { id: 'bare', schedule },
    { id: 'zoned', schedule: { ...schedule, tz: 'Asia/Tokyo' } },
  ];
  const requests = answerRequests(t, () => Response.json(jobs));
  // The two calls overlap and share one pending repair, hence a single list request and a single
  // update below.
  await Promise.all([repairCronTimeZonesOnBoot(), repairCronTimeZonesOnBoot()]);
  assert.deepEqual(
    requests.map(({ path, body }) => [path, body]),
    [
      ['/api/cron/jobs', undefined],
      ['/api/cron/jobs/bare', { schedule: { ...schedule, tz: getLocalTimeZone() } }],
    ],
  );
});
