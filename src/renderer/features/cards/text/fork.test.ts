/*
 * Checks which messages offer a fork and how a failed one is put into words.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canForkMessage, forkErrorText } from './fork.ts';

test('an earlier turn can be forked only by an agent that can, and only when it is known', () => {
  // The third and fourth rows differ only in at_turn, which decides for an earlier message; the
  // last has neither flag and fails even with at_turn.
  for (const [capability, place, expected] of [
    [undefined, { isLastMessage: true }, false],
    [{ at_turn: false }, { isLastMessage: true }, true],
    [{ at_turn: false }, { hasForkAnchor: true }, false],
    [{ at_turn: true }, { hasForkAnchor: true }, true],
    [{ at_turn: true }, {}, false],
  ] as const) {
    assert.equal(canForkMessage(capability, place), expected);
  }
});

test('a refused fork is explained', () => {
  const refusal = { backendMessage: 'FORK_POINT_UNSUPPORTED: the agent cannot fork at this message' };
  assert.equal(forkErrorText(refusal), 'This agent can only fork from the latest message');
  // No known code is in this text, so the generic sentence quotes it.
  assert.equal(forkErrorText(new Error('offline')), 'Fork failed: offline');
});
