/*
 * Checks that edits to a text with mixed line breaks leave the breaks of untouched lines alone,
 * and that undo restores the text exactly. Each case opens a fresh state, applies one change,
 * compares the text with its breaks put back, then undoes it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { history, undo } from '@codemirror/commands';
import { EditorState, type TransactionSpec } from '@codemirror/state';
import { keepLineBreaks, readWithBreaks } from './line-breaks.ts';
import { takeApart } from './text-change.ts';

/**
 * Works on a bare state without a view, so it replaces `state` itself after each transaction, also
 * in the `dispatch` given to `undo`.
 */
function open(text: string) {
  const { lines, breaks } = takeApart(text);
  let state = EditorState.create({ doc: lines, extensions: [history(), keepLineBreaks(breaks)] });
  return {
    change: (changes: TransactionSpec['changes']) => {
      state = state.update({ changes }).state;
      return readWithBreaks(state);
    },
    undo: () => {
      undo({ state, dispatch: (transaction) => (state = transaction.state) });
      return readWithBreaks(state);
    },
  };
}

const MIXED = 'a\r\nb\nc\rd\r\n';
// Positions count each break as one character, so in MIXED "b" is at 2 and "d" at 6. In the case
// with two places both changes refer to the text before either: 5 to 7 removes the "\r" after "c"
// together with "d", and "c" then ends with the "\r\n" that followed "d".
for (const { name, text = MIXED, changes, expected } of [
  { name: 'typing in a line', changes: { from: 2, insert: 'x' }, expected: 'a\r\nxb\nc\rd\r\n' },
  { name: 'a new line', changes: { from: 1, insert: '\n' }, expected: 'a\r\n\r\nb\nc\rd\r\n' },
  { name: 'a deleted line', changes: { from: 2, to: 4 }, expected: 'a\r\nc\rd\r\n' },
  { name: 'a joined line', changes: { from: 1, to: 2 }, expected: 'ab\nc\rd\r\n' },
  {
    name: 'changes in two places',
    changes: [
      { from: 0, insert: 'x\ny\n' },
      { from: 5, to: 7 },
    ],
    expected: 'x\r\ny\r\na\r\nb\nc\r\n',
  },
  { name: 'a line at the end', text: 'a\r\nb', changes: { from: 3, insert: '\nc' }, expected: 'a\r\nb\r\nc' },
  { name: 'deleting everything', text: 'a\r\nb', changes: { from: 0, to: 3 }, expected: '' },
  { name: 'a first line', text: '', changes: { from: 0, insert: 'a\nb' }, expected: 'a\nb' },
]) {
  test(`${name} leaves the breaks of all other lines, and so does its undoing`, () => {
    const editor = open(text);
    assert.equal(editor.change(changes), expected);
    assert.equal(editor.undo(), text);
  });
}
