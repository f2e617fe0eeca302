/*
 * Checks that a text holding a fence of three backticks is wrapped in four.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { toCodeFence } from './format.ts';

test('a text with a fence of its own stays inside its code block', () => {
  assert.equal(toCodeFence('```\n![x](https://a.b)', 'bash'), '````bash\n```\n![x](https://a.b)\n````');
});
