/*
 * Checks how rows become entries with a shortened question and answer, and how fetched entries are
 * joined with held ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { question, reply } from '../../../../../test/support/chat-rows.ts';
import { buildAnchorRailEntries, joinEntries } from './entries.ts';

test('each question is previewed with its first answer, on one line and cut short', () => {
  // One character over the limit of 120, so 119 remain beside the ellipsis. The position on the
  // right makes it a question.
  const long = reply('q2', 'x'.repeat(121), { position: 'right' });
  // The greeting precedes any question, the blank reply leaves the answer open for the next one,
  // `b` comes too late and the hidden row is skipped.
  const rows = [
    reply('greeting'),
    question('q1'),
    reply('blank', ' \n'),
    reply('a', 'one\n two'),
    reply('b'),
    question('h', { hidden: true }),
    long,
  ];
  assert.deepEqual(
    buildAnchorRailEntries(rows).map((entry) => [entry.question, entry.answer]),
    [
      ['q1', 'one two'],
      [`${'x'.repeat(119)}…`, ''],
    ],
  );
});

test('a new question gets its tick although older ones are not loaded', () => {
  const entriesOf = (...ids: string[]) => buildAnchorRailEntries(ids.map((id) => question(id)));
  // Question 3 is in both lists and must appear once.
  assert.deepEqual(joinEntries(entriesOf('1', '2', '3'), entriesOf('3', '4')), entriesOf('1', '2', '3', '4'));
});
