/*
 * Checks the order of the lookup: "ts" beats notes.md, the file's name decides when no language is
 * named, and "text" or an unknown name finds nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findEditorLanguage } from './languages.ts';

test('a language is found by its name, and else by the file’s', () => {
  for (const [name, fileName, expected] of [
    ['ts', 'notes.md', 'TypeScript'],
    ['py', 'a.py', 'Python'],
    [undefined, 'notes.md', 'Markdown'],
    ['text', undefined, undefined],
    ['xyz', 'a.xyz', undefined],
  ] as const) {
    assert.equal(findEditorLanguage(name, fileName)?.name, expected);
  }
});
