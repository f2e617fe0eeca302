import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipcBridge } from '../../src/common/api/ipc-bridge.ts';
import { bridge } from '../../src/common/bridge/bridge.ts';
import { requestedProvider } from '../../src/common/bridge/protocol.ts';
import { isRecord } from '../../src/common/values.ts';
import { startBackend } from '../../src/kestcore/app.ts';
import { createRouter } from '../../src/kestcore/base/http/router.ts';
import { readOptions } from '../../src/kestcore/base/process/options.ts';
import { UNSENT_EVENTS } from '../../src/kestcore/data/unsupported/routes.ts';
import { setUpAccountEdition } from '../support/account-edition.ts';
import { startAccountService } from '../support/account-service.ts';
import { startApplication } from '../support/application.ts';
import { answerRequests, silenceConsole } from '../support/page-globals.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';

const SOURCES = join(import.meta.dirname, '../../src');
/** Passes for any value: every field of it is itself, and as a text it is "x". */
const ANYTHING: object = new Proxy(() => {}, {
  get(_, key) {
    if (key === 'then') return undefined;
    if (key === Symbol.iterator) return () => [].values();
    return key === Symbol.toPrimitive || key === 'toJSON' ? () => 'x' : ANYTHING;
  },
  apply: () => ANYTHING,
});
/** Real fields, for the calls that copy their parameters or choose a path by them. */
const FIELDS = { conversation_id: 'x', team_id: 'x', item_type: 'conversation' };
const PARAMS = new Proxy(FIELDS, { get: (fields, key) => Reflect.get(fields, key) ?? Reflect.get(ANYTHING, key) });

function* listCalls(member: unknown, name: string): Generator<[name: string, invoke: () => unknown]> {
  if (!isRecord(member)) return;
  const { invoke } = member;
  if (typeof invoke === 'function') yield [name, () => invoke(PARAMS)];
  else for (const [key, inner] of Object.entries(member)) yield* listCalls(inner, `${name}.${key}`);
}

silenceConsole();

test('every call that a window can make finds a route of the backend or a provider of the host', async (context) => {
  using folder = createTemporaryFolder();
  using accounts = await startAccountService();
  await using app = await startApplication();
  await using edition = await startApplication({ env: setUpAccountEdition(folder.path, accounts.origin) });
  const providers = new Set([app, edition].flatMap(({ readAddresses }) => readAddresses()?.providers ?? []));
  const backend = await startBackend(readOptions(['--port', '0', '--data-dir', folder.path], {}));
  await backend.stop();
  const findRoute = createRouter(backend.routes);

  const requests = answerRequests(context, () => Response.json({}, { status: 500 }));
  const asked: string[] = [];
  bridge.adapter({
    on() {},
    emit(event) {
      asked.push(requestedProvider(event) ?? event);
      throw new Error('Only noted');
    },
  });

  const unanswered: string[] = [];
  for (const [name, invoke] of listCalls(ipcBridge, 'ipcBridge')) {
    const [outcome] = await Promise.allSettled([Promise.try(invoke)]);
    if (outcome.status === 'rejected' && requests.length + asked.length === 0) {
      unanswered.push(`${name} sent nothing: ${outcome.reason}`);
    }
    for (const { method, path } of requests.splice(0)) {
      if (!findRoute(method, path.replace(/\?.*/, ''))) unanswered.push(`${name}: ${method} ${path}`);
    }
    for (const provider of asked.splice(0)) if (!providers.has(provider)) unanswered.push(`${name}: ${provider}`);
  }
  assert.deepEqual(unanswered, []);
});

test('every event that a window can hear is sent somewhere in the backend, or listed as never sent', () => {
  const read = (path: string) => readFileSync(join(SOURCES, path), 'utf8');
  const files = globSync('kestcore/**/*.ts', { cwd: SOURCES, exclude: ['**/*.test.ts', '**/unsupported/*'] });
  const backend = files.map(read).join('\n');
  const events = read('common/api/backend-events.ts').match(/(?<=^ {2}')[^']+(?=':)/gm) ?? [];
  assert.deepEqual(new Set(events.filter((event) => !backend.includes(`'${event}'`))), new Set(UNSENT_EVENTS));
});
