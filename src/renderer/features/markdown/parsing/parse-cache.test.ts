/*
 * Checks that cached trees are handed out as copies and that the limit holds.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { createParseCache } from './parse-cache.ts';
import { parseMarkdown } from './syntax.ts';

test('changing a tree does not change the next one handed out', () => {
  const cache = createParseCache(2);
  cache('a', parseMarkdown).children.length = 0;
  assert.deepEqual(cache('a', parseMarkdown), parseMarkdown('a'));
});

test('the text that was not used for longest is forgotten', () => {
  const cache = createParseCache(2);
  const parse = mock.fn(parseMarkdown);
  // The second "a" leaves "b" as the oldest, so "c" pushes "b" out and the last "b" is parsed
  // again.
  for (const text of 'abacab') cache(text, parse);
  assert.equal(parse.mock.calls.map((call) => call.arguments[0]).join(''), 'abcb');
});
