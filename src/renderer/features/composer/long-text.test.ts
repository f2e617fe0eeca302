import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getWritingDirection } from './long-text.ts';

test('a text is written in the direction of its first letter', () => {
  for (const [text, expected] of [
    ['1. Hello سلام', 'ltr'],
    ['1. سلام Hello', 'rtl'],
    ['«שלום»', 'rtl'],
    ['2026\nпривет', 'ltr'],
    ['2026', 'ltr'],
  ] as const) {
    assert.equal(getWritingDirection(text), expected, text);
  }
});
