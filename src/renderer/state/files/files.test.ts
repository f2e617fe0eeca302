/*
 * Checks how files are named for display, how attachments are keyed and which values pass as file
 * references.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getDisplayFileName, getPathBaseName } from './file-names.ts';
import { isFileRef, makeProjectFileRef } from './file-ref.ts';
import { getSelectedFileKey, toSelectedFileItems } from './selected-file.ts';

// The mark is cut only when 13 digits follow it and then the extension or the end. Twelve digits,
// or `_b` after them, leave the name whole.
for (const [path, shown] of [
  ['/up/report_kestui_1712345678901.pdf', 'report.pdf'],
  ['C:\\up\\notes_kestui_1712345678901', 'notes'],
  ['a_kestui_171234567890.pdf', 'a_kestui_171234567890.pdf'],
  ['a_kestui_1712345678901_b.pdf', 'a_kestui_1712345678901_b.pdf'],
] as const) {
  test(`${path} is shown as ${shown}`, () => assert.equal(getDisplayFileName(path), shown));
}

test('a folder is named by its last part, whatever separators it has', () => {
  assert.deepEqual(['C:\\code\\app\\', '/code/app', '//'].map(getPathBaseName), ['app', 'app', '//']);
});

test('files of the same path in two project folders are different attachments', () => {
  // The empty path is dropped, so the first item is `a/b.txt`.
  const [local] = toSelectedFileItems(['', 'a/b.txt']);
  assert.ok(local);
  const inFolder = (id: string) => ({ ...local, chatRef: makeProjectFileRef(id, 'a/b.txt') });
  const keys = [local, 'a/b.txt', inFolder('p1'), inFolder('p2')].map(getSelectedFileKey);
  // The local item and the plain text share the key `a/b.txt`; each project folder adds its own,
  // which makes three.
  assert.equal(new Set(keys).size, 3);
});

test('only a whole reference counts as one', () => {
  const values = [{ kind: 'upload', path: '/a' }, { kind: 'upload' }, { kind: 'project', path: '/a' }, null];
  assert.deepEqual(values.map(isFileRef), [true, false, false, false]);
});
