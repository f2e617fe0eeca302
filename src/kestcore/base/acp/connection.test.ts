import assert from 'node:assert/strict';
import { tmpdir } from 'node:os';
import { test } from 'node:test';
import { connectAgent } from './connection.ts';

test('agents that fail to start at the same moment each tell why', async () => {
  const launch = { command: '/bin/sh', args: ['-c', 'echo out of order >&2; exit 1'], env: {} };
  const options = { cwd: tmpdir(), signal: new AbortController().signal };
  for (let round = 0; round < 3; round++) {
    const starts = Array.from({ length: 12 }, () => connectAgent(launch, options));
    for (const start of await Promise.allSettled(starts)) {
      assert.equal(start.status === 'rejected' && start.reason.info.detail, 'out of order');
    }
  }
});
