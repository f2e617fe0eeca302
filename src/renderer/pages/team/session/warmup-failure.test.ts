/*
 * Runs `describeWarmupFailure` on a leader and a teammate with English texts, and compares the
 * title and the detail lines for each row of a table.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { t } from '../../../../../test/support/english.ts';
import { describeWarmupFailure } from './warmup-failure.ts';

const members = [
  { slot_id: 'l', role: 'leader', assistant_name: 'Lea' },
  { slot_id: 'a', role: 'teammate', assistant_name: 'Ann' },
] as const;
const failed = (error?: string) => ({ status: 'failed', error }) as const;

// With no report the leader is named. In the last row nothing is left of Lea's text without its
// prefix, so the trimmed original stands.
for (const [reports, title, texts] of [
  [{}, 'Lead Lea failed to start', []],
  [{ a: failed('failed to warm up rebuilt agent a:1: Bad request: No key') }, 'Member Ann failed to start', ['No key']],
  [
    { l: failed(' Internal error: '), a: failed() },
    '2 members failed to start',
    ['Lea (Lead): Internal error:', 'Ann: failed to start'],
  ],
] as const) {
  test(`a failed start is told as "${title}"`, () => {
    const failure = describeWarmupFailure(members, reports, t);
    assert.deepEqual([failure.title, failure.details.map(({ text }) => text)], [title, texts]);
  });
}
