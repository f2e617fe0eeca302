import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { createTerminals } from './terminals.ts';

test('a command that is stopped while its drive still wakes never runs', async () => {
  using folder = createTemporaryFolder();
  const terminals = createTerminals(folder.path, () => () => {});
  const starting = terminals.start({ sessionId: 'session', command: 'touch marker' });
  await terminals.killAll();
  await assert.rejects(starting, /stopped before it started/);
  assert.equal(existsSync(join(folder.path, 'marker')), false);
});
