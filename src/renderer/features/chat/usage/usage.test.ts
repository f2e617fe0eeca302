/*
 * Follows usage from raw reports to what is shown: reports are turned into session usage and
 * merged, then the wording of the card and the levels of the ring are checked. The texts are
 * compared in full, so a change to the English wording or to number formatting shows up here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { t } from '../../../../../test/support/english.ts';
import type { TokenUsage } from '../../../../common/records/usage.ts';
import { mergeUsage, toSessionUsage } from './token-usage.ts';
import { describeUsage, getUsageLevel } from './wording.ts';

test('a short report keeps the cost, the breakdown and the window size of the one before', () => {
  const cost = { amount: 2, currency: '' };
  // A count of 0 is a report and stays, while -1 is dropped from the breakdown.
  const first = toSessionUsage({ used: 10, size: 100, cost, _meta: { input_tokens: 0, output_tokens: -1 } });
  // A size of 0, a cost of 0 and an empty `_meta` each leave their part out, so the merge falls
  // back to the first report.
  const second = toSessionUsage({ used: 20, size: 0, cost: { amount: 0, currency: 'EUR' }, _meta: {} });
  assert.deepEqual(mergeUsage(first, second), {
    tokenUsage: { total_tokens: 20, cost: { amount: 2, currency: 'USD' }, breakdown: { input_tokens: 0 } },
    contextLimit: 100,
  });
});

test('the card words the usage', () => {
  // Input and output are worded even at 0, but a cached read of 0 gets no part.
  const breakdown = { input_tokens: 0, output_tokens: 0, cached_read_tokens: 0, thought_tokens: 1200 };
  const cases: [usage: TokenUsage, limit: number | undefined, lines: string[]][] = [
    [{ total_tokens: 1500 }, 128_000, ['1.2% · 1.5K / 128K context used']],
    [{ total_tokens: 200_000 }, 131_072, ['152.6% · 200.0K / 131.1K context used']],
    [{ total_tokens: 999 }, 1_000_000, ['0.1% · 999 / 1M context used']],

    [
      { total_tokens: 12, cost: { amount: 0.000_041_2, currency: 'USD' }, breakdown },
      undefined,
      [
        '12 tokens used',
        'Context window size unknown',
        'Session cost ≈ $0.000041',
        'Input 0 · Output 0 · Thinking 1.2K',
      ],
    ],
  ];
  for (const [usage, limit, lines] of cases) assert.deepEqual(describeUsage(usage, limit, t, 'en-US'), lines);
});

test('the ring warns above 70 % and above 90 %', () => {
  // Both thresholds are exclusive: exactly 0.7 is still normal and exactly 0.9 still a warning.
  assert.deepEqual([0.7, 0.71, 0.9, 0.91].map(getUsageLevel), ['normal', 'warning', 'warning', 'danger']);
});
