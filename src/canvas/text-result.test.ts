/*
 * Checks, on one source with tabs and CRLF line ends, that `composeText` restores what
 * `normalizeText` replaced: untouched, edited, and with two notes added.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { composeText, normalizeText } from './text-result.ts';

test('a text comes back with its own tabs and line ends, and with the notes after it', () => {
  const source = 'a\tb\r\nc\td\r\n';
  const shown = normalizeText(source);
  assert.equal(composeText(source, shown, []), undefined);
  assert.equal(composeText(source, shown.replace('c', 'x'), []), 'a\tb\r\nx\td\r\n');
  assert.equal(composeText(source, shown, ['one', 'two']), 'a\tb\r\nc\td\r\n\r\none\r\n\r\ntwo\r\n');
});
