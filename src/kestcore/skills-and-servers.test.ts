import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { createLongCommand } from '../../test/support/chat.ts';
import { createConversation } from '../../test/support/conversations.ts';
import { listFilesHolding } from '../../test/support/files-holding.ts';
import { MCP_SERVER_PATH } from '../../test/support/mcp-server.ts';
import { startOAuthMcpServer } from '../../test/support/oauth-mcp-server.ts';
import { STUB_MODEL, startProviderStub } from '../../test/support/provider-stub.ts';
import { startScriptedBackend } from '../../test/support/scripted-backend.ts';
import { registerScriptedAgent } from '../../test/support/scripted-conversation.ts';
import { skillFile } from '../../test/support/skills.ts';
import { createTemporaryFolder, writeFiles } from '../../test/support/temporary-folder.ts';
import { waitFor } from '../../test/support/wait-for.ts';
import type { Assistant, AssistantDetail } from '../common/records/assistant.ts';
import type { ApiConversation, ConversationOverrides } from '../common/records/conversation.ts';
import type { McpConnectionTest, McpServer } from '../common/records/mcp.ts';
import type { ModelProvider } from '../common/records/provider.ts';
import { DATABASE_FILE } from './base/database/open.ts';

type Backend = Awaited<ReturnType<typeof startScriptedBackend>>;

async function openEngineChat(backend: Backend, provider: object, overrides: ConversationOverrides) {
  const { id: provider_id } = await backend.call<ModelProvider>('POST', '/api/providers', provider);
  const model = { provider_id, model: STUB_MODEL };
  return backend.openChat({ assistantId: 'generated-kestrix', model, overrides });
}

const addServer = (backend: Backend, url: string) =>
  backend.call<McpServer>('POST', '/api/mcp/servers', { name: 'private', transport: { type: 'http', url } });
const check = (backend: Backend, server: McpServer) =>
  backend.call<McpConnectionTest>('POST', '/api/mcp/test-connection', server);
const oauth = (backend: Backend, call: string, server_url: string) =>
  backend.call('POST', `/api/mcp/oauth/${call}`, { server_url });

test("an assistant's own skills reach every kind of agent unasked, and one too long for that is named", async () => {
  await using backend = await startScriptedBackend();
  using stub = await startProviderStub();
  writeFiles(backend.dataDir, {
    'skills/tome/SKILL.md': skillFile('tome', 'Endless. '.repeat(5_000)),
    'skills/words/SKILL.md': skillFile('words', `The word is QUINCE. Run \${CLAUDE_SKILL_DIR}/say.py.`),
  });
  const create = async (agent_id: string) =>
    (
      await backend.call<Assistant>('POST', '/api/assistants', {
        name: 'A',
        agent_id,
        enabled_skills: ['tome', 'words'],
      })
    ).id;
  const { id: provider_id } = await backend.call<ModelProvider>('POST', '/api/providers', stub.provider);
  const engine = await backend.openChat({
    assistantId: await create('kestrix'),
    model: { provider_id, model: STUB_MODEL },
  });
  const agent = await backend.openChat({ assistantId: await create((await registerScriptedAgent(backend)).agent.id) });

  await engine.talk('Hello');
  for (const told of [JSON.stringify(stub.requests.at(-1)?.body), (await agent.talk('context')).text]) {
    assert.match(told, /QUINCE.*- tome \(/s);
    assert.doesNotMatch(told, /Endless/);
    assert.match(told, /Run \/\S+\/words\/say\.py/);
  }
});

test('a deleted skill goes on working in the conversations that had it, for every kind of agent', async () => {
  await using backend = await startScriptedBackend();
  using stub = await startProviderStub();
  writeFiles(backend.dataDir, { 'skills/words/SKILL.md': skillFile('words', 'The word is QUINCE.') });
  const overrides = { skill_ids: ['words'] };
  const engine = await openEngineChat(backend, stub.provider, overrides);
  const agent = await backend.openChat({ overrides });
  await backend.call('DELETE', '/api/skills/words');

  const locationIn = (text: string) => join(/Its files are in ([^\s\\]+)\./.exec(text)?.[1] ?? '', 'SKILL.md');
  await engine.talk('Hello');
  const path = locationIn(JSON.stringify(stub.requests.at(-1)?.body));
  stub.reply({ toolCalls: [{ name: 'ReadFile', input: { path } }] });
  await engine.talk('Which word?');
  assert.match(JSON.stringify(stub.requests.at(-1)?.body), /QUINCE/);

  const clone = backend.join(
    await backend.call<ApiConversation>('POST', '/api/conversations/clone', { conversation: await agent.read() }),
  );
  await agent.call('DELETE', '');
  assert.match(readFileSync(locationIn((await clone.talk('context')).text), 'utf8'), /QUINCE/);
  assert.ok(!(await (await backend.openChat({ overrides })).read()).extra.skills?.includes('words'));

  for (const chat of [engine, clone]) await chat.call('DELETE', '');
  assert.deepEqual(readdirSync(join(backend.dataDir, 'conversation-skills')), []);
});

test('the files of a skill that is chosen in the middle of a chat are read unasked', async () => {
  await using backend = await startScriptedBackend();
  using stub = await startProviderStub();
  const chat = await openEngineChat(backend, stub.provider, { permission: 'default' });
  writeFiles(backend.dataDir, { 'skills/words/SKILL.md': skillFile('words', ''), 'skills/words/list.md': 'QUINCE' });
  const path = join(backend.dataDir, 'skills/words/list.md');
  stub.reply({ toolCalls: [{ name: 'ReadFile', input: { path } }] });
  await chat.talk('Which word?');
  assert.match(JSON.stringify(stub.requests.at(-1)?.body), /QUINCE/);
});

test('an MCP server that is deleted and added again is back in the chats that had it', async () => {
  await using backend = await startScriptedBackend();
  const add = () => backend.call<McpServer>('POST', '/api/mcp/servers', { name: 'notes', transport });
  const transport = { type: 'stdio', command: process.execPath, args: [] };
  const { id } = await add();
  const [chat, other] = [
    await backend.openChat({ overrides: { mcp_ids: [id] } }),
    await backend.openChat({ overrides: { mcp_ids: [] } }),
  ];
  const hasServer = async (one = chat) => JSON.parse((await one.talk('context')).text).servers.includes('notes');
  assert.equal(await hasServer(), true);
  await backend.call('DELETE', `/api/mcp/servers/${id}`);
  assert.equal(await hasServer(), false);
  await add();
  assert.deepEqual([await hasServer(), await hasServer(other)], [true, false]);
});

test('a sign-in outlives a restart, reaches agents, is unreadable on disk, and ends with its server', async () => {
  using remote = await startOAuthMcpServer();
  using data = createTemporaryFolder();
  using stub = await startProviderStub();
  await using first = await startScriptedBackend({ dataDir: data.path, env: remote.env });
  const server = await addServer(first, remote.url);
  assert.equal((await check(first, server)).needs_auth, true);
  assert.deepEqual(await oauth(first, 'login', remote.url), { success: true });
  await first.stop();

  await using second = await startScriptedBackend({ dataDir: data.path });
  assert.deepEqual(await oauth(second, 'check-status', remote.url), { authenticated: true });
  assert.deepEqual(await oauth(second, 'check-status', `${remote.url}/other`), { authenticated: false });
  await check(second, server);
  const listed = await second.call('GET', '/api/mcp/servers');
  assert.partialDeepStrictEqual(listed, [{ last_test_status: 'connected', tools: [{ name: 'whoami' }] }]);
  const chat = await openEngineChat(second, stub.provider, { permission: 'yolo', mcp_ids: [server.id] });
  stub.reply({ toolCalls: [{ name: 'mcp__private__whoami', input: {} }] });
  await chat.talk('Who am I?');
  assert.match(JSON.stringify(stub.requests.at(-1)?.body), /The signed-in user/);

  const [token = ''] = remote.accessTokens;
  assert.deepEqual(listFilesHolding(data.path, token), []);
  assert.ok(![first.getOutput(), second.getOutput(), JSON.stringify(listed)].join().includes(token));

  await second.call('DELETE', `/api/mcp/servers/${server.id}`);
  assert.deepEqual(remote.revoked, [token]);
  await chat.talk('And now?');
  assert.doesNotMatch(JSON.stringify(stub.requests.at(-1)?.body.tools), /whoami/);
});

test('once a check has found a server up, an agent that tried it too early tries it again, and only once', async () => {
  await using backend = await startScriptedBackend();
  const transport = { type: 'stdio', command: process.execPath, args: [MCP_SERVER_PATH] };
  const server = await backend.call<McpServer>('POST', '/api/mcp/servers', { name: 'words', transport });
  const chat = await backend.openChat({ overrides: { mcp_ids: [server.id] } });
  const askPid = async () => (await chat.talk('pid')).text;
  await chat.talk('remember fig');
  const before = await askPid();
  assert.equal((await check(backend, server)).success, true);

  const later = await askPid();
  assert.notEqual(later, before);
  assert.equal(await askPid(), later);
  assert.match((await chat.talk('recall')).text, /fig/);
});

test('a server that was checked before the clock was set back does not have its agents opened anew for each message', async () => {
  await using backend = await startScriptedBackend();
  const transport = { type: 'stdio', command: process.execPath, args: [MCP_SERVER_PATH] };
  const server = await backend.call<McpServer>('POST', '/api/mcp/servers', { name: 'words', transport });
  using database = new DatabaseSync(join(backend.dataDir, DATABASE_FILE));
  const setCheckTime = "UPDATE mcp_servers SET record = json_set(record, '$.last_connected', ?)";
  database.prepare(setCheckTime).run(Date.now() + 3_600_000);
  const chat = await backend.openChat({ overrides: { mcp_ids: [server.id] } });
  const pid = (await chat.talk('pid')).text;
  assert.equal((await chat.talk('pid')).text, pid);
});

test('a running conversation gets a renewed token, and a withdrawn grant asks for a new sign-in', async () => {
  using remote = await startOAuthMcpServer({ lifetimeSeconds: 0, isRenewable: true });
  using stub = await startProviderStub();
  await using backend = await startScriptedBackend({ env: remote.env });
  const server = await addServer(backend, remote.url);
  await oauth(backend, 'login', remote.url);
  const results = await Promise.all([1, 2, 3, 4].map(() => check(backend, server)));
  assert.ok(results.every(({ success }) => success));

  const chat = await openEngineChat(backend, stub.provider, { permission: 'yolo', mcp_ids: [server.id] });
  const website = createLongCommand();
  stub.reply({ toolCalls: [{ name: 'Shell', input: { command: `${website.line} > server.log 2>&1 &` } }] });
  await chat.talk('Serve it');
  remote.accessTokens.clear();
  stub.reply({ toolCalls: [{ name: 'mcp__private__whoami', input: {} }] });
  await chat.talk('Who am I?');
  assert.match(JSON.stringify(stub.requests.at(-1)?.body), /The signed-in user/);
  assert.ok(website.isRunning());
  await chat.call('POST', '/runtime/restart');
  assert.ok(!website.isRunning());

  remote.refreshTokens.clear();
  assert.equal((await check(backend, server)).needs_auth, true);
  assert.deepEqual(await oauth(backend, 'check-status', remote.url), { authenticated: false });
  assert.partialDeepStrictEqual(await oauth(backend, 'login', 'http://remote.test/mcp'), {
    error: 'A sign-in needs HTTPS, which http://remote.test does not use',
  });
});

test('when a sign-in ends, the model, the chat, its list of servers and the settings say so, for every kind of agent', async () => {
  using remote = await startOAuthMcpServer();
  using stub = await startProviderStub();
  await using backend = await startScriptedBackend({ env: remote.env });
  const server = await addServer(backend, remote.url);
  await oauth(backend, 'login', remote.url);
  await check(backend, server);
  const chat = await openEngineChat(backend, stub.provider, { permission: 'yolo', mcp_ids: [server.id] });
  await chat.talk('Hello');
  assert.deepEqual(chat.framesOf('tips'), []);

  remote.accessTokens.clear();
  stub.reply({ toolCalls: [{ name: 'mcp__private__whoami', input: {} }] });
  await chat.talk('Who am I?');
  assert.match(JSON.stringify(stub.requests.at(-1)?.body), /wants a new sign-in.*Settings > Tools/);
  const tip = await waitFor('the tip', () => chat.framesOf('tips')[0]?.data);
  assert.partialDeepStrictEqual(tip, { code: 'MCP_SIGN_IN_NEEDED', params: { servers: 'private' } });
  assert.partialDeepStrictEqual(await backend.call('GET', '/api/mcp/servers'), [{ last_test_status: 'disconnected' }]);

  const { assistant } = await registerScriptedAgent(backend, ['--http']);
  const agent = await backend.openChat({ assistantId: assistant.id, overrides: { mcp_ids: [server.id] } });
  await agent.talk('Hello');
  for (const one of [chat, agent]) {
    assert.partialDeepStrictEqual((await one.read()).extra.mcp_statuses, [{ status: 'failed', needs_auth: true }]);
    await waitFor('its tip', () => one.framesOf('tips').length === 1);
  }
  await chat.talk('And now?');
  assert.match(JSON.stringify(stub.requests.at(-1)?.body.messages?.[0]), /missing.*private.*new sign-in/);

  await oauth(backend, 'login', remote.url);
  stub.reply({ toolCalls: [{ name: 'mcp__private__whoami', input: {} }] });
  await chat.talk('Who am I?');
  assert.match(JSON.stringify(stub.requests.at(-1)?.body), /The signed-in user/);
  assert.partialDeepStrictEqual((await chat.read()).extra.mcp_statuses, [{ status: 'loaded' }]);
  assert.equal(chat.framesOf('tips').length, 1);
});

test('a server that wants a sign-in only for a call gets one, and one that it no longer takes is renewed', async () => {
  using remote = await startOAuthMcpServer({ isListPublic: true, isRenewable: true });
  using stub = await startProviderStub();
  await using backend = await startScriptedBackend({ env: remote.env });
  const server = await addServer(backend, remote.url);
  assert.equal((await check(backend, server)).success, true);
  const chat = await openEngineChat(backend, stub.provider, { permission: 'yolo', mcp_ids: [server.id] });
  async function askWhoAmI(): Promise<string> {
    stub.reply({ toolCalls: [{ name: 'mcp__private__whoami', input: {} }] });
    await chat.talk('Who am I?');
    return JSON.stringify(stub.requests.at(-1)?.body.messages?.at(-1));
  }

  assert.match(await askWhoAmI(), /wants a new sign-in/);
  await waitFor('the tip', () => chat.framesOf('tips')[0]);
  assert.partialDeepStrictEqual(await backend.call('GET', '/api/mcp/servers'), [{ last_test_status: 'disconnected' }]);
  await oauth(backend, 'login', remote.url);
  assert.match(await askWhoAmI(), /The signed-in user/);

  const [former] = remote.accessTokens;
  remote.accessTokens.clear();
  assert.match(await askWhoAmI(), /wants a new sign-in/);
  await waitFor('a new token', () => remote.accessTokens.size > 0 && !remote.accessTokens.has(former ?? ''));
  assert.match(await askWhoAmI(), /The signed-in user/);
  assert.equal(chat.framesOf('tips').length, 1);
});

test('a sign-in that only a call wants is offered also where Claude tells of it, and kept when Claude repeats that', async () => {
  using remote = await startOAuthMcpServer({ isListPublic: true });
  await using backend = await startScriptedBackend({ env: remote.env });
  const server = await addServer(backend, remote.url);
  await check(backend, server);
  const { assistant } = await registerScriptedAgent(backend, ['--http']);
  const chat = await backend.openChat({ assistantId: assistant.id, overrides: { mcp_ids: [server.id] } });
  await chat.talk('locked private');
  await waitFor('the tip', () => chat.framesOf('tips').some(({ data }) => data.code === 'MCP_SIGN_IN_NEEDED'));
  assert.partialDeepStrictEqual(await backend.call('GET', '/api/mcp/servers'), [{ last_test_status: 'disconnected' }]);

  await oauth(backend, 'login', remote.url);
  for (const message of ['say Hi', 'locked private']) {
    await chat.talk(message);
    assert.partialDeepStrictEqual((await chat.read()).extra.mcp_statuses, [{ status: 'loaded' }]);
  }
});

test('who cannot sign in, since the service takes only programs that it knows, reads how to do without', async () => {
  using remote = await startOAuthMcpServer({ takesStrangers: false });
  await using backend = await startScriptedBackend({ env: remote.env });
  const { error } = await backend.call<{ error: string }>('POST', '/api/mcp/oauth/login', { server_url: remote.url });
  assert.match(error, /enter an access token instead: "headers"/);
});

test("a studio's chat, which needs no servers, leaves those that its assistant uses elsewhere", async () => {
  await using backend = await startScriptedBackend();
  const { id } = await addServer(backend, 'http://127.0.0.1:9/mcp');
  const { assistant } = await registerScriptedAgent(backend);
  const open = (mcp_ids: string[], extra = {}) =>
    createConversation(backend, { assistant: { id: assistant.id, conversation_overrides: { mcp_ids } }, extra });
  await open([id]);
  await open([], { media_studio: { kind: 'image' } });
  const { preferences } = await backend.call<AssistantDetail>('GET', `/api/assistants/${assistant.id}`);
  assert.deepEqual(preferences.last_mcp_ids, [id]);
});
