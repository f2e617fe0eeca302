import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { isRecord } from '../../../common/values.ts';
import { createComponentService } from './service.ts';

const scope = { kind: 'conversation', id: '1' };

function start(context: TestContext, env: NodeJS.ProcessEnv, nodePath?: string) {
  const told: unknown[] = [];
  const components = createComponentService(
    (_, data) => (isRecord(data) ? told.push(data.failure_kind ?? data.phase) : 0),
    '',
    env,
    nodePath,
  );
  context.after(components.stop);
  async function commandOf(command: string, serverEnv = {}) {
    const transport = await components.provideNode({
      id: 'a',
      transport: { type: 'stdio', command, args: [], env: serverEnv },
    });
    return transport.type === 'stdio' && transport.command;
  }
  return { ...components, told, commandOf };
}

test('a server gets our Node.js only when it asks for one and finds none', async (context) => {
  const { commandOf, told } = start(context, { PATH: '' });
  assert.deepEqual(
    [await commandOf('uvx'), await commandOf('node', { PATH: dirname(process.execPath) }), told],
    ['uvx', 'node', []],
  );
  assert.deepEqual([await commandOf('node'), await commandOf('node')], [process.execPath, process.execPath]);
  assert.deepEqual(told, ['validating', 'ready']);

  const broken = start(context, { PATH: '' }, import.meta.filename);
  assert.deepEqual([await broken.commandOf('node'), broken.told], ['node', ['validating', 'validation_failed']]);
});

test('a managed Codex that was changed or removed is refused, and announced when it is back', async (context) => {
  using folder = createTemporaryFolder();
  const path = join(folder.path, 'codex');
  const env = {
    ORVEL_CODEX_ENABLED: '1',
    ORVEL_CODEX_BINARY: path,
    ORVEL_CODEX_BINARY_SHA256: hash('sha256', 'sound'),
  };
  const { checkManagedCodex, told } = start(context, env);
  writeFileSync(path, 'sound');
  assert.equal(await checkManagedCodex(scope), true);
  writeFileSync(path, 'tampered');
  assert.equal(await checkManagedCodex(scope), false);
  rmSync(path);
  assert.equal(await checkManagedCodex(scope), false);
  const outcomes = () => told.filter((each) => each !== 'validating');
  assert.deepEqual(outcomes(), ['ready', 'bundled_resource_invalid', 'bundled_resource_missing']);
  writeFileSync(path, 'sound');
  await waitFor('the recovery', () => told.at(-1) === 'ready');
  assert.equal(await start(context, {}).checkManagedCodex(scope), true);
});
