import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getWritingDirection } from './long-text.ts';

test('a text is written in the direction of its first letter, or of most of its words', () => {
  for (const [text, expected] of [
    ['1. Hello سلام', 'ltr'],
    ['1. سلام Hello', 'rtl'],
    ['«שלום»', 'rtl'],
    ['2026\nпривет', 'ltr'],
    ['2026', 'ltr'],
    ['README.md را بخوان', 'rtl'],
    ['React یک کتابخانهٔ JavaScript است', 'rtl'],
    ['translate سلام to English', 'ltr'],
  ] as const) {
    assert.equal(getWritingDirection(text), expected, text);
  }
});
