/*
 * Sorts a long shuffled list, corrects two lines on the way, and checks that the corrections stay
 * visible among thousands of moved lines.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { joinRuns } from './runs.ts';
import { diffTexts } from './unified-diff.ts';

test('in a sorted list of 5,000 lines, the one word that was corrected can be found', () => {
  // 7919 and 5,000 share no factor, so each number from 0 to 4,999 comes up once, out of order.
  const list = Array.from({ length: 5_000 }, (_, index) => `item ${(index * 7919) % 5_000}`);
  const text = (lines: string[]) => lines.map((line) => `${line}\n`).join('');
  const corrected = list.map((line) => (line === 'item 77' ? 'item seventy-seven' : line)).toSorted();
  const { lines } = diffTexts('a.txt', text([...list, 'Teh end']), text([...corrected, 'The end']));

  const runs = joinRuns(lines);
  const shown = runs.flatMap(({ text, kind, movedCount }) => (movedCount || kind === 'hunk' ? [] : text.split('\n')));
  for (const line of ['-item 77', '+item seventy-seven', '-Teh end', '+The end']) assert.ok(shown.includes(line), line);
  assert.ok(shown.length < 50, `${shown.length} lines`);
  // Folding may hide lines but must not lose one.
  assert.equal(runs.flatMap((run) => run.text.split('\n')).length, lines.length);
});
