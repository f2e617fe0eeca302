import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { isRunning } from '../../../../test/support/processes.ts';
import { registerAgents, startIdleProcess } from '../../../../test/support/registered-agents.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { cleanupRegisteredAgentProcesses } from './agent-cleanup.ts';

test('agents are ended, by force if need be, and every other process is left alive', async (t) => {
  using folder = createTemporaryFolder();
  const asked = join(folder.path, 'asked');
  const polite = await startIdleProcess(t);
  const stubborn = await startIdleProcess(t, `trap 'touch ${asked}; read line' TERM`);
  const unrelated = await startIdleProcess(t);
  const invalid = await startIdleProcess(t);
  const newcomer = await startIdleProcess(t);
  const entries = [
    { pid: polite, process_group_id: 0 },
    { pid: stubborn, process_group_id: stubborn },
    { pid: unrelated, registered_at_ms: Date.now() - 20_000 },
    { pid: invalid, conversation_id: undefined },
  ];
  const path = registerAgents(folder.path, entries);

  const cleaned = cleanupRegisteredAgentProcesses(folder.path);
  await waitFor('the polite request', () => existsSync(asked));
  registerAgents(folder.path, [...entries, { pid: newcomer, note: 'kept' }]);
  await cleaned;

  await waitFor('the agents to end', () => !isRunning(polite) && !isRunning(stubborn));
  assert.ok([unrelated, invalid, newcomer].every(isRunning));
  const { processes } = JSON.parse(readFileSync(path, 'utf8'));
  assert.equal(processes.length, 1);
  assert.partialDeepStrictEqual(processes[0], { pid: newcomer, note: 'kept' });
});

test('a missing registry is not created, and a corrupt one is moved aside', async (t) => {
  t.mock.method(console, 'warn', () => {});
  using folder = createTemporaryFolder();
  await cleanupRegisteredAgentProcesses(folder.path);
  assert.deepEqual(readdirSync(folder.path), []);

  const path = registerAgents(folder.path, []);
  writeFileSync(path, '{"processes": [');
  await cleanupRegisteredAgentProcesses(folder.path);
  assert.match(readdirSync(dirname(path)).join(), /^\.agent-process-registry\.json\.corrupt\.\d+\.\d+$/);
});
