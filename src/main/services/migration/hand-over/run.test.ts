/*
 * Runs the whole hand-over against a test backend, with a config store filled as a former version
 * would have left it. startInstallation sets up both, and its handOver can put a function between
 * the migrations and the backend to lose, fail or replace single answers. The tests then run the
 * hand-over again, as a next start would, and compare what the backend and the old store hold.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { mock, type TestContext, test } from 'node:test';
import { startTestBackend } from '../../../../../test/support/backend.ts';
import type { FormerThing } from '../../../../common/api/application.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import type { McpServer } from '../../../../common/records/mcp.ts';
import { readSpeechConfig } from '../../../../common/records/speech.ts';
import { JsonFileBuilder } from '../../../base/storage/json-store.ts';
import { runBackendMigrations } from './run.ts';

for (const level of ['debug', 'info', 'warn', 'error'] as const) mock.method(console, level, () => {});

const KEY = 'old-secret-key';
/**
 * The command is the name itself, so that servers differ in nothing else unless an env is given.
 */
const stdio = (name: string, env = {}) => ({ name, transport: { type: 'stdio', command: name, env } });

/** May answer in the backend's place, or fail. `send` passes the request on. */
type Meddler = (call: string, send: () => Promise<Response>) => Promise<Response>;

/**
 * Gives each test its own backend and points the global port and headers at it. Because these
 * globals are shared, the tests have to run one after another.
 */
async function startInstallation(t: TestContext, former: Record<string, unknown>) {
  const backend = await startTestBackend();
  t.after(() => backend.stop());
  globalThis.__backendPort = backend.port;
  globalThis.__orvelCoreHeaders = () => backend.asHost.headers;
  const config = JsonFileBuilder(join(backend.dataDir, 'former-config'));
  await config.setJson(former);

  // Holds the outcome of the latest hand-over only; getFailed reads it after each run.
  let failed: FormerThing[] = [];

  /** Resolves to the calls that were made. */
  async function handOver(meddle: Meddler = (_call, send) => send()): Promise<string[]> {
    // Taken before the mock replaces it. Without this, send would call the mock again and never
    // reach the backend.
    const { fetch } = globalThis;
    const calls: string[] = [];
    const meddling = mock.method(globalThis, 'fetch', (url: string, init: RequestInit) => {
      // Queries are cut off, so a call reads like "POST /api/providers" and can be compared as
      // plain text.
      const call = `${init.method} ${new URL(url).pathname}`;
      calls.push(call);
      return meddle(call, () => fetch(url, init));
    });
    failed = await runBackendMigrations(config, join(backend.dataDir, 'former-rules'));
    // From here on the tests' own requests reach the backend unrecorded and without interference.
    meddling.mock.restore();
    return calls;
  }

  const get = <Answer>(path: string) => backend.call<Answer>('GET', `/api/${path}`);
  // Leaves out the servers that the host enters itself, which would otherwise mix with the
  // migrated ones.
  const listOwnServers = async () => (await get<McpServer[]>('mcp/servers')).filter(({ builtin }) => !builtin);
  return { backend, config, handOver, getFailed: () => failed, get, listOwnServers };
}

test('wherever the backend goes away, everything arrives once, no key is shown, and the next start only reads', async (t) => {
  const { handOver, get, listOwnServers } = await startInstallation(t, {
    'model.config': [
      { id: 'a', name: 'A', platform: 'custom', baseUrl: 'http://127.0.0.1:9', apiKey: KEY, model: ['painter'] },
      { name: '', platform: 'nameless', modelHealth: { painter: null } },
    ],
    'tools.imageGenerationModel': { id: 'a', apiKey: KEY, useModel: 'painter', switch: true },
    'mcp.config': [stdio('one'), stdio('two'), { ...stdio('old', { KEY }), id: 'builtin-image-gen', builtin: true }],
    assistants: [{ id: 'poet', name: 'Poet' }, { name: 'Anonymous' }],
    'assistant.telegram.agent': 'kestrix',
  });

  // Each round lets one more call through than the round before. With allowed at 0, the first call
  // is carried out but its answer is lost, and later ones fail unsent; with 1, this happens to the
  // second call. The loop ends with the first round that makes no more calls than allowed, which
  // leaves the counter at 0 or above. By then the hand-over has been cut off at each point it
  // passed through.
  for (let allowed = 0, left = -1; left < 0; allowed += 1) {
    left = allowed;
    await handOver(async (_call, send) => {
      left -= 1;
      if (left >= 0) return send();
      // The last one is carried out, but its answer is lost.
      if (left === -1) await send();
      throw new Error('The backend is away');
    });
  }

  const names = (records: { name: string }[]) => records.map(({ name }) => name);
  // The second provider came without a name and so goes by its platform. Exact lists also show
  // that no repeat has doubled a record.
  assert.deepEqual(names(await get('providers')), ['A', 'nameless']);
  assert.deepEqual(names(await listOwnServers()), ['one', 'two']);
  const assistants = await get<Assistant[]>('assistants');
  assert.deepEqual(names(assistants.filter(({ source }) => source === 'user')), ['Poet', 'Anonymous']);
  assert.match(JSON.stringify(await get('mcp/servers')), /KESTUI_IMAGE_MODEL/);
  // The one write that remains is the step that clears old preference keys, which keeps no flag
  // and runs at each start.
  const writes = (await handOver()).filter((call) => !/^GET|test-connection/.test(call));
  assert.deepEqual(writes, ['PUT /api/settings/client']);
  // The old image selection held the key of its provider; only the selection without it may arrive
  // here.
  assert.doesNotMatch(JSON.stringify(await get('settings/client')), new RegExp(KEY));
});

test('a bot keeps the assistant and the model that its owner chose, and dictation its key', async (t) => {
  const { handOver, get } = await startInstallation(t, {
    assistants: [{ id: 'poet', name: 'Poet' }],
    'assistant.telegram.agent': { customAgentId: 'poet', backend: 'kestrix' },
    'assistant.lark.agent': { assistant_id: 'builtin-cowork', backend: 'kestrix' },
    'assistant.lark.defaultModel': { id: 'a', useModel: 'painter' },
    'tools.speechToText': { enabled: true, provider: 'openai', openai: { apiKey: KEY, baseUrl: 'http://127.0.0.1:9' } },
  });
  // At the first start the assistant cannot be taken over.
  await handOver(async (call, send) =>
    call === 'POST /api/assistants/import' ? Response.json({}, { status: 500 }) : send(),
  );
  // Reads the settings through the backend, as a later start would find them.
  const chosenFor = (platform: string) => get(`channel/settings/${platform}`);
  // Lark names a built-in assistant, which does not depend on the failed import, so its choice
  // arrives in the first run, with the "builtin-" prefix removed.
  assert.partialDeepStrictEqual(await chosenFor('lark'), {
    assistant: { assistant_id: 'cowork' },
    default_model: { id: 'a', use_model: 'painter' },
  });
  // Now the import gets through. Had the first run given Telegram some other assistant on the same
  // runtime, that choice would count as present and "poet" would be passed over.
  await handOver();
  assert.partialDeepStrictEqual(await chosenFor('telegram'), { assistant: { assistant_id: 'poet' } });
  const { openai } = readSpeechConfig(Object(await get('settings/client'))['tools.speechToText']);
  // The key comes back masked, as a bullet and four more characters, which still shows that one
  // was stored.
  assert.match(openai.api_key, /•.{4}$/);
  assert.equal(openai.base_url, 'http://127.0.0.1:9');
});

test('servers that the backend does not take stay in the old list, and do not bring back one that was deleted', async (t) => {
  // One differs from an accepted server only in the case of its name, the other has an empty
  // address. Both have to be in the old list unchanged at the end.
  const left = [stdio('ONE'), { name: 'bad', builtin: true, transport: { type: 'http', url: '', headers: { KEY } } }];
  const { backend, config, handOver, getFailed, get, listOwnServers } = await startInstallation(t, {
    'mcp.config': [stdio('one'), stdio('two'), ...left],
  });
  await backend.call('PUT', '/api/settings/client', { 'mcp.config': [] });
  await handOver();
  // The step stopped short, and run.ts translates its name into the subject that the person is
  // told about.
  assert.deepEqual(getFailed(), ['mcpServers']);
  const [one, two] = await listOwnServers();
  // Deleted between two runs. Since "two" has left the old list by then, the second run has
  // nothing from which to create it again.
  await backend.call('DELETE', `/api/mcp/servers/${two?.id}`);
  await handOver();
  assert.deepEqual(await listOwnServers(), [one]);
  assert.deepEqual(config.getSync('mcp.config'), left);
  assert.doesNotMatch(JSON.stringify(await get('settings/client')), new RegExp(KEY));
});

test('settings that cannot be read are not overwritten with old ones', async (t) => {
  const { backend, handOver, get } = await startInstallation(t, { language: 'de-DE', 'mcp.config': [stdio('one')] });
  // The language differs from the old one, so an overwrite would show.
  const present = { language: 'fr-FR', 'mcp.config': [stdio('two')] };
  await backend.call('PUT', '/api/settings/client', present);
  // If the failed read passed for empty settings, each old key would count as missing and "de-DE"
  // would replace "fr-FR".
  await handOver(async (call, send) =>
    call === 'GET /api/settings/client' ? Response.json({}, { status: 500 }) : send(),
  );
  // The comparison is exact, so it also shows that clearing the old preference keys with null
  // leaves no entries behind.
  assert.deepEqual(await get('settings/client'), present);
});

test('a backend without assistant definitions is told the choices about built-in assistants that it still has', async (t) => {
  const { config, handOver, get } = await startInstallation(t, {
    assistants: [
      { id: 'builtin-cowork', enabled: false, presetAgentType: 'claude' },
      { id: 'builtin-retired', enabled: false },
    ],
  });
  // Stands in for a backend that has no definitions to give, while all other calls go through.
  await handOver(async (call, send) =>
    call.startsWith('GET /api/assistants/') ? Response.json({ data: {} }) : send(),
  );
  assert.partialDeepStrictEqual(await get('assistants'), [{ id: 'cowork', enabled: false, agent_id: 'claude' }]);
  // The retired assistant has no counterpart in the backend, and that must not keep the migration
  // open.
  assert.equal(config.getSync('migration.assistantsMigrated_v1'), true);
});
