import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRuntimeIntegrityTracker } from './tracker.ts';

const scope = { kind: 'conversation', id: '1' };
const ready = (resource_id: string) => ({ phase: 'ready', resource: 'acp_tool', resource_id, scope });
const failed = (id: string, failure_kind = 'validation_failed') => ({ ...ready(id), phase: 'failed', failure_kind });

for (const { name, steps, expected } of [
  {
    name: 'a quick recovery is not reported',
    steps: [failed('a'), 14_999, ready('a'), 60_000],
    expected: 'show a, close a',
  },
  {
    name: 'repeated failures give one dialog and one report',
    steps: [failed('a'), failed('a'), 15_000, failed('a'), 15_000],
    expected: 'show a, report a',
  },
  {
    name: 'a late recovery frees the window too',
    steps: [failed('a'), 15_000, ready('a')],
    expected: 'show a, report a, close a',
  },
  {
    name: 'another component closes nothing, and leaving reports at once',
    steps: [failed('a'), ready('b')],
    expected: 'show a, report a',
  },
  { name: 'other failures are no damaged installation', steps: [failed('a', 'unknown')], expected: '' },
]) {
  test(name, ({ mock }) => {
    mock.timers.enable({ apis: ['setTimeout'] });
    const log: string[] = [];
    const tracker = createRuntimeIntegrityTracker({
      showDialog({ resource_id }) {
        log.push(`show ${resource_id}`);
        return { close: () => log.push(`close ${resource_id}`) };
      },
      report: ({ resource_id }) => log.push(`report ${resource_id}`),
    });
    for (const step of steps) {
      if (typeof step === 'number') mock.timers.tick(step);
      else tracker.handleStatus(step);
    }
    tracker.flushPending();
    assert.equal(log.join(', '), expected);
  });
}
