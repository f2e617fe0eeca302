import assert from 'node:assert/strict';
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createConversation } from '../../../../test/support/conversations.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import type { McpServer } from '../../../common/records/mcp.ts';
import { openDatabase } from '../../base/database/open.ts';
import { createSecrets } from '../../base/secrets/service.ts';
import { createMcpSignIns } from './oauth/service.ts';
import { createMcpService } from './service.ts';

const PATH = '/api/mcp/servers';
const TOKEN = 'token-that-must-stay-hidden';
/** Known by its look alone. */
const PLACED_KEY = 'NDk5YjY0ZTgtMTFl';

function draft(name: string, env: Record<string, string> = { KEY: TOKEN }) {
  const launch = {
    command: 'npx',
    args: ['--api-key', TOKEN, `--token=${TOKEN}`, `db://me:${TOKEN}@here`, PLACED_KEY],
    env,
  };
  const original_json = JSON.stringify({ mcpServers: { [name]: launch } }, null, 2);
  return { name, transport: { type: 'stdio' as const, ...launch }, original_json };
}

test('secrets reach the host but neither windows nor the disk, and survive an edit and a restart', async () => {
  using folder = createTemporaryFolder();
  await using first = await startTestBackend({ dataDir: folder.path });
  const headers = { Authorization: `Bearer ${TOKEN}` };
  const url = `https://example.test/s/${PLACED_KEY}/mcp?team=a&apiKey=${TOKEN}`;
  const transport = { type: 'streamable_http', url, headers };
  const local = await first.call<McpServer>('POST', PATH, draft('local'));
  const remote = await first.call('POST', PATH, { name: 'remote', transport, original_json: `{ broken ${TOKEN}` });
  const edited = await first.call('PUT', `${PATH}/${local.id}`, { ...local, description: 'Edited' });
  const secrets = new RegExp(`${TOKEN}|${PLACED_KEY}`);
  assert.doesNotMatch(JSON.stringify([local, remote, edited, await first.call('GET', PATH)]), secrets);
  await first.stop();
  for (const name of readdirSync(folder.path).filter((file) => file.includes('.db'))) {
    assert.doesNotMatch(readFileSync(join(folder.path, name), 'latin1'), secrets, name);
  }

  await using second = await startTestBackend({ dataDir: folder.path });
  assert.partialDeepStrictEqual(await second.asHost.call('GET', PATH), [
    { ...draft('local'), description: 'Edited' },
    { transport: { type: 'http', url, headers }, original_json: '{}' },
  ]);
});

test('when saved values can no longer be read, the host renews those of its own server, and chats begin again', async () => {
  using folder = createTemporaryFolder();
  const describeServer = (token: string) => ({
    name: 'studio',
    transport: { type: 'http', url: 'http://127.0.0.1:9/mcp', headers: { Authorization: `Bearer ${token}` } },
  });
  const former = await startTestBackend({ dataDir: folder.path });
  await former.call('POST', PATH, describeServer('former'));
  await former.stop();
  rmSync(join(folder.path, 'secret.key'));

  await using restored = await startTestBackend({ dataDir: folder.path });
  await assert.rejects(createConversation(restored), /"studio"/);
  const [server] = await restored.asHost.call<McpServer[]>('GET', PATH);
  await restored.asHost.call('PUT', `${PATH}/${server?.id}`, describeServer('new'));
  assert.partialDeepStrictEqual(await restored.asHost.call('GET', PATH), [describeServer('new')]);
  await createConversation(restored);
});

test('arguments and addresses stay readable where they hold no key', async () => {
  await using backend = await startTestBackend();
  const args = [
    '-y',
    'chrome-devtools-mcp@1.13.0',
    'modelcontextprotocol2',
    '/home/me/a1b2c3d4e5f6a7b8c9/run.js',
    '2026-12-26',
  ];
  for (const transport of [
    { type: 'stdio', command: 'npx', args, env: {} },
    { type: 'http', url: 'https://example.test/api/v2/modelcontextprotocol/mcp?team=a' },
  ]) {
    assert.partialDeepStrictEqual(await backend.call('POST', PATH, { name: transport.type, transport }), { transport });
  }
});

test('a command written in one line is masked too, and a new secret clears the last test', async () => {
  await using backend = await startTestBackend();
  const transport = { type: 'stdio', command: '/no/such/npx', env: { KEY: 'old' } };
  const original_json = JSON.stringify({
    a: { command: `npx --header "Authorization: Bearer ${TOKEN}" --key=${PLACED_KEY}` },
  });
  const server = await backend.call<McpServer>('POST', PATH, { name: 'a', transport, original_json });
  assert.equal(JSON.parse(server.original_json).a.command, 'npx --header ••••••••dden --key=••••••••MTFl');
  await backend.call('POST', '/api/mcp/test-connection', server);
  const statusAfter = async (body: object) =>
    (await backend.call<McpServer>('PUT', `${PATH}/${server.id}`, body)).last_test_status;
  assert.equal(await statusAfter(server), 'error');
  assert.equal(await statusAfter({ transport: { ...transport, env: { KEY: 'new' } } }), undefined);
});

test('when one of several keys after the same flag goes or comes, the others stay what they are', async () => {
  await using backend = await startTestBackend();
  const launch = (keys: readonly string[]) => {
    const transport = { type: 'stdio', command: 'npx', args: keys.flatMap((key) => ['--key', key]) };
    return { transport, original_json: JSON.stringify({ mcpServers: { a: transport } }) };
  };
  const readKeys = ({ transport }: McpServer) =>
    'args' in transport ? transport.args.filter((arg) => arg !== '--key') : [];
  const long = [TOKEN, PLACED_KEY];
  const short = ['anna', 'bert'];
  // A number stands for what is shown of that key.
  for (const { keys, edited, isRefused = false } of [
    { keys: long, edited: [1] },
    { keys: long, edited: [1, 0] },
    { keys: long, edited: ['new', 0, 1] },
    { keys: short, edited: ['new', 0, 1] },
    { keys: short, edited: [0, 'new'] },
    // Both look the same, so it may be either.
    { keys: short, edited: [1], isRefused: true },
  ]) {
    const server = await backend.call<McpServer>('POST', PATH, { name: 'a', ...launch(keys) });
    const fillIn = (known: string[]) => edited.map((key) => (typeof key === 'number' ? (known[key] ?? '') : key));
    const saving = backend.call('PUT', `${PATH}/${server.id}`, launch(fillIn(readKeys(server))));
    await (isRefused ? assert.rejects(saving, /Enter it again/) : saving);
    const { transport, original_json } = launch(isRefused ? keys : fillIn([...keys]));
    const [saved] = await backend.asHost.call<McpServer[]>('GET', PATH);
    assert.partialDeepStrictEqual(saved, { transport });
    assert.deepEqual(JSON.parse(saved?.original_json ?? ''), JSON.parse(original_json));
    await backend.call('DELETE', `${PATH}/${server.id}`);
  }
});

test('a key that a variable and an argument of the same name hold stays in one when the other goes', async () => {
  await using backend = await startTestBackend();
  const transport = { type: 'stdio', command: 'docker', args: ['run', '-e', `KEY=${TOKEN}`], env: { KEY: TOKEN } };
  const server = await backend.call<McpServer>('POST', PATH, { name: 'a', transport });
  await backend.call('PUT', `${PATH}/${server.id}`, { transport: { ...server.transport, env: {} } });
  const [saved] = await backend.asHost.call<McpServer[]>('GET', PATH);
  assert.deepEqual(saved?.transport, { ...transport, env: {} });
});

test('secrets that only the configuration text holds are kept as well, and shown only on request', async () => {
  await using backend = await startTestBackend();
  const launch = { command: 'run', args: `--token=${TOKEN}`, env: { KEY: TOKEN }, oauth: { clientSecret: TOKEN } };
  const original_json = JSON.stringify({ mcpServers: { a: launch } }, null, 2);
  const transport = { type: 'stdio', command: 'run' };
  const server = await backend.call<McpServer>('POST', PATH, { name: 'a', transport, original_json });
  assert.ok(!JSON.stringify([server, await backend.call('PUT', `${PATH}/${server.id}`, server)]).includes(TOKEN));
  assert.equal(await backend.call('GET', `${PATH}/${server.id}/configuration`), original_json);
});

test("a local server's variables are filled in, and other placeholders refused by name: no address gets a key of ours", async () => {
  await using backend = await startTestBackend({ env: { MY_KEY: 'key', OWN: 'of the system' } });
  const save = async (...transports: object[]) => {
    const servers = transports.map((transport, index) => ({ name: `server ${index}`, transport }));
    await backend.call('POST', `${PATH}/import`, { servers });
  };
  const local = (value: string, ...args: string[]) => ({ type: 'stdio', command: 'npx', args, env: { OWN: value } });
  const remote = (url: string, value: string) => ({ type: 'http', url, headers: { Authorization: value } });

  for (const [transport, placeholder] of [
    [local(`\${input:api-key}`), `\${input:api-key}`],
    [local('x', `https://a.test/?key=\${env:MY_KEY}`), `\${env:MY_KEY}`],
    [remote(`https://a.test/?key=\${MY_KEY}`, 'x'), `\${MY_KEY}`],
    [remote('https://a.test', `Bearer \${MY_KEY}`), `\${MY_KEY}`],
  ] as const) {
    const details = { name: 'server 1', placeholder };
    await assert.rejects(save(local('x'), transport), { code: 'MCP_VALUE_MISSING', details });
  }
  await save(local(`\${env:MY_KEY}`, `\${OWN}`), local(`\${UNSET:-a b}`));
  assert.partialDeepStrictEqual(await backend.asHost.call('GET', PATH), [
    { transport: local('key', `\${OWN}`) },
    { transport: local('a b') },
  ]);
});

test('a failed connection does not tell the secret in its address', async () => {
  await using backend = await startTestBackend();
  const transport = { type: 'http', url: `http://me:${TOKEN}@127.0.0.1:9/mcp` };
  const server = await backend.call('POST', PATH, { name: 'remote', transport });
  const answer = JSON.stringify(await backend.call('POST', '/api/mcp/test-connection', server));
  assert.match(answer, /"success":false.*me:\[REDACTED]@/);
});

test('servers are imported, toggled, changed and deleted, and bad ones refused', async () => {
  await using backend = await startTestBackend();
  const { id, enabled } = await backend.call<McpServer>('POST', PATH, draft('one'));
  const names = (servers: McpServer[]) => servers.map(({ name }) => name);
  const importAll = (...servers: object[]) => backend.call<McpServer[]>('POST', `${PATH}/import`, { servers });

  await backend.call('POST', PATH, { ...draft('ours'), builtin: true });
  assert.deepEqual(names(await importAll(draft('two'), draft('Ours'))), ['two']);
  // A server of the same name would take the keys of the other one along.
  await assert.rejects(importAll(draft('three'), draft(' ONE ')), { status: 409 });
  for (const name of ['One', 'ours']) await assert.rejects(backend.call('POST', PATH, draft(name)), { status: 409 });
  assert.partialDeepStrictEqual(await backend.call('POST', `${PATH}/${id}/toggle`), { enabled: !enabled });
  assert.partialDeepStrictEqual(await backend.call('PUT', `${PATH}/${id}`, { name: 'first' }), { enabled: !enabled });

  await assert.rejects(backend.call('PUT', `${PATH}/${id}`, { name: 'two' }), { status: 409 });
  await assert.rejects(backend.call('POST', PATH, { name: 'x', transport: { type: 'sse', url: 'file:///' } }), {
    status: 400,
  });
  await assert.rejects(importAll(draft('three'), draft('masked', { KEY: '••••••••' })), { status: 400 });

  await backend.call('DELETE', `${PATH}/${id}`);
  await assert.rejects(backend.call('POST', `${PATH}/${id}/toggle`), { code: 'NOT_FOUND' });
  assert.deepEqual(names(await backend.call('GET', PATH)), ['ours', 'two']);
});

test('a session gets the chosen servers with their real secrets, and never a mask', async () => {
  using folder = createTemporaryFolder();
  using cleanUp = new DisposableStack();
  const database = openDatabase(folder.path, false);
  cleanUp.defer(database.close);
  const secrets = createSecrets(folder.path);
  const mcp = createMcpService(
    database,
    secrets,
    createMcpSignIns(database, secrets, async () => {}),
  );
  mcp.create(draft('on'));
  const off = mcp.create({ ...draft('off'), enabled: false });
  const deleted = mcp.create(draft('deleted'));
  await mcp.remove(deleted.id);

  for (const [choice, names] of [
    [undefined, ['on']],
    [{ ids: [] }, []],
    [{ ids: [off.id, deleted.id], refs: [off] }, ['off']],
    [{ ids: [], refs: [off, deleted, { id: 'own', ...draft('own') }] }, ['off', 'own']],
  ] as const) {
    assert.deepEqual(
      mcp.forSession(choice).map(({ name, transport }) => [name, transport]),
      names.map((name) => [name, draft(name).transport]),
    );
  }
});
