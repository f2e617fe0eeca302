import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findUnattendedMode } from './modes.ts';

test('a task that may do all gets the mode in which its agent never asks', () => {
  for (const [agentId, modes, expected] of [
    ['kimi', ['default', 'plan', 'auto', 'yolo'], 'auto'],
    ['kimi', ['default', 'yolo'], 'yolo'],
    ['claude', ['auto', 'default', 'bypassPermissions'], 'bypassPermissions'],
    ['droid', ['normal', 'auto-low', 'auto-high'], 'auto-high'],
    ['opencode', ['build', 'plan'], undefined],
  ] as const) {
    const options = modes.map((value) => ({ value, name: value }));
    const mode = {
      id: 'mode',
      name: 'Mode',
      category: 'mode',
      type: 'select',
      current_value: modes[0],
      options,
    } as const;
    assert.equal(findUnattendedMode(agentId, [mode]), expected, agentId);
  }
});
