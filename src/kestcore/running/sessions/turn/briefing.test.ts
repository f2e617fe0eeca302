import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isQuoted } from './briefing.ts';

test('a conversation is not named after instructions that nobody wrote', () => {
  const instructions = ['The user has asked you to remember the following.\nHeed what applies.'];
  for (const [title, expected] of [
    ['<available_skills> When one of these fits the task, read its file…', true],
    ['The user has asked you to remember the following. Heed...', true],
    ['The user has asked you to remember the following. Heed what applies. Which port is free?', true],
    ['<div> does not close', false],
    ['The user list is empty', false],
  ] as const) {
    assert.equal(isQuoted(title, instructions), expected, title);
  }
});
