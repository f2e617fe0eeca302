/*
 * Checks the three-way merge with a table of cases, each an edited and a stored value that both
 * started from `opened`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mergeChanges } from './merge.ts';

const opened: { name: string; skills: string[]; env: Record<string, string>; mode: string } = {
  name: 'A',
  skills: ['one', 'two'],
  env: { KEY: '1', OLD: '1' },
  mode: 'auto',
};

// In the first case 'one' stays gone because the other window removed it, and 'mine' goes behind
// the stored entries. `OLD` was deleted by the edit and is unchanged in the store, so it goes;
// `NEW` is unknown to the edit and stays.
for (const { name, edited, stored, expected } of [
  {
    name: 'different fields, entries and keys of two windows are all kept',
    edited: { ...opened, name: 'B', skills: ['one', 'two', 'mine'], env: { KEY: '2' } },
    stored: { ...opened, mode: 'fixed', skills: ['two', 'theirs'], env: { KEY: '1', OLD: '1', NEW: '1' } },
    expected: { name: 'B', mode: 'fixed', skills: ['two', 'theirs', 'mine'], env: { KEY: '2', NEW: '1' } },
  },
  {
    name: 'of a field that both changed, the later edit holds',
    edited: { ...opened, name: 'B' },
    stored: { ...opened, name: 'C' },
    expected: { ...opened, name: 'B' },
  },
  {
    name: 'a list that nobody else changed keeps its new order',
    edited: { ...opened, skills: ['two', 'one'] },
    stored: { ...opened, name: 'C' },
    expected: { ...opened, name: 'C', skills: ['two', 'one'] },
  },
]) {
  test(name, () => assert.deepEqual(mergeChanges(opened, edited, stored), expected));
}
