import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import sharp from 'sharp';
import { createLongCommand } from '../../../../test/support/chat.ts';
import { listFilesHolding } from '../../../../test/support/files-holding.ts';
import { MCP_SERVER_PATH } from '../../../../test/support/mcp-server.ts';
import { listProcesses } from '../../../../test/support/processes.ts';
import {
  type ProviderStub,
  STUB_KEY,
  STUB_MODEL,
  STUB_REASONING_MODEL,
  startProviderStub,
} from '../../../../test/support/provider-stub.ts';
import { PICTURE } from '../../../../test/support/scripted-agent/samples.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import { findAssistantOf } from '../../../../test/support/scripted-conversation.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { ApiConversation } from '../../../common/records/conversation.ts';
import type { McpServer } from '../../../common/records/mcp.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';
import type { SkillInfo } from '../../../common/records/skill.ts';

const backend = await startScriptedBackend();
after(() => backend.stop());
const assistantId = (await findAssistantOf(backend, 'kestrix')).id;

async function addModel(stub: ProviderStub, model = STUB_MODEL) {
  return { provider_id: (await backend.call<ModelProvider>('POST', '/api/providers', stub.provider)).id, model };
}

async function openChat(stub: ProviderStub, permission?: string) {
  return backend.openChat({ assistantId, model: await addModel(stub), overrides: { permission } });
}

const findEngines = () =>
  listProcesses().filter(({ command }) => command.includes(join(backend.dataDir, 'kestrix-sessions')));

test('a server that the engine has left running outlives the idle time, keeps no other chat awake, and ends with its own', async () => {
  using stub = await startProviderStub();
  const [chat, other, deleted] = [await openChat(stub, 'yolo'), await openChat(stub), await openChat(stub, 'yolo')];
  const servers = [createLongCommand(), createLongCommand()] as const;
  const serve = (line: string) =>
    stub.reply({ toolCalls: [{ name: 'Shell', input: { command: `${line} > server.log 2>&1 &` } }] });
  await backend.call('PUT', '/api/settings/client', { 'acp.agentIdleTimeout': 0.01 });
  serve(servers[0].line);
  await chat.talk('Serve it');
  serve(servers[1].line);
  await deleted.talk('Serve it');
  await other.talk('Hello');
  await waitFor('the end of the idle session', async () => !(await other.read()).runtime?.has_task);
  assert.ok(servers.every((server) => server.isRunning()));
  await deleted.call('DELETE', '');
  assert.deepEqual(
    servers.map((server) => server.isRunning()),
    [true, false],
  );
  await servers[0].end();
  await waitFor('the end of the idle engine', () => findEngines().length === 0);
  await backend.call('PUT', '/api/settings/client', { 'acp.agentIdleTimeout': null });
});

test('what runs in the background goes on when one of the tool servers is deleted', async () => {
  using stub = await startProviderStub();
  const transport = { type: 'stdio', command: process.execPath, args: [MCP_SERVER_PATH] };
  const { id } = await backend.call<McpServer>('POST', '/api/mcp/servers', { name: 'words', transport });
  const chat = await openChat(stub, 'yolo');
  const training = createLongCommand();
  stub.reply({ toolCalls: [{ name: 'Shell', input: { command: `${training.line} > /dev/null 2>&1 &` } }] });
  await chat.talk('Train it');
  await backend.call('DELETE', `/api/mcp/servers/${id}`);
  await chat.talk('Hello');
  assert.ok(training.isRunning());
  await chat.call('DELETE', '');
});

test('a server in the background ends with a session that cannot be taken up again, though its engine goes on', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub, 'yolo');
  const server = createLongCommand();
  stub.reply({ toolCalls: [{ name: 'Shell', input: { command: `${server.line} > /dev/null 2>&1 &` } }] });
  await chat.talk('Serve it');
  renameSync(chat.workspace, `${chat.workspace}-moved`);
  writeFileSync(chat.workspace, '');
  assert.equal((await chat.talk('Hello')).error?.code, 'WORKSPACE_PATH_RUNTIME_UNAVAILABLE');
  assert.ok(!server.isRunning());
  assert.ok((await chat.rows()).some(({ content }) => JSON.stringify(content).includes('AGENT_WORK_ENDED')));
});

const INVALID_REQUEST = 'USER_LLM_PROVIDER_INVALID_REQUEST';

const lastRequestOf = (stub: ProviderStub) => JSON.stringify(stub.requests.at(-1)?.body.messages);

test('the engine starts while somebody writes, ends when no message comes, and serves the one that does', async () => {
  const prepare = () => backend.call('POST', '/api/agents/kestrix/prepare');
  const setIdleMinutes = (minutes: number | null) =>
    backend.call('PUT', '/api/settings/client', { 'acp.agentIdleTimeout': minutes });
  await Promise.all([prepare(), prepare()]);
  await waitFor('the engine', () => findEngines().length === 1);
  await setIdleMinutes(0.01);
  await prepare();
  await waitFor('its end', () => findEngines().length === 0);
  await setIdleMinutes(null);

  await prepare();
  await waitFor('the next engine', () => findEngines().length === 1);
  const prepared = findEngines();
  using stub = await startProviderStub();
  await (await openChat(stub)).talk('Hello');
  assert.deepEqual(findEngines(), prepared);
});

test('a variable that is set for the engine reaches an open chat, though another one still uses the former engine', async () => {
  using stub = await startProviderStub();
  const [chat, other] = [await openChat(stub), await openChat(stub)];
  await Promise.all([chat.talk('Hello'), other.talk('Hello')]);
  const former = findEngines().map(({ pid }) => pid);
  await backend.call('PUT', '/api/agents/kestrix/overrides', { env_override: { EXAMPLE: 'new' } });
  await chat.talk('Go on');
  assert.match(lastRequestOf(stub), /Hello.*Go on/);
  assert.equal(findEngines().filter(({ pid }) => !former.includes(pid)).length, 1);
});

test('a key that the provider refuses does not end the session, which gets the next one with the next message', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub);
  stub.reply({ error: { status: 401, message: 'Incorrect API key provided' } });
  assert.equal((await chat.talk('Hello')).error?.code, 'USER_LLM_PROVIDER_AUTH_FAILED');
  assert.equal((await chat.read()).runtime?.has_task, true);
});

test('an attached folder that was moved away is not made anew by a write', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub, 'yolo');
  const folder = `${chat.workspace}-attached`;
  mkdirSync(folder);
  const { project_id } = await chat.read();
  await backend.call('POST', `/api/projects/${project_id}/folders`, { uri: pathToFileURL(folder).href });
  renameSync(folder, `${folder}-moved`);
  stub.reply({ toolCalls: [{ name: 'WriteFile', input: { path: join(folder, 'a.txt'), content: 'pear' } }] });
  await chat.talk('Write it');
  assert.match(lastRequestOf(stub), /was moved or deleted/);
  assert.equal(existsSync(folder), false);
});

for (const { mode, asked } of [
  { mode: 'default', asked: ['a.txt', 'b.txt'] },
  { mode: 'auto_edit', asked: ['b.txt'] },
  { mode: 'yolo', asked: [] },
]) {
  test(`in mode "${mode}" ${asked.length} of a file write and a command wait for the user`, async () => {
    using stub = await startProviderStub();
    const chat = await openChat(stub, mode);
    stub.reply(
      { toolCalls: [{ name: 'WriteFile', input: { path: 'a.txt', content: 'pear\n' } }] },
      { toolCalls: [{ name: 'Shell', input: { command: 'cp a.txt b.txt' } }] },
      { reasoning: 'Fine.', text: 'Done.' },
    );
    const sent = await chat.send('Write it');
    for (const file of asked) {
      const request = await chat.waitForRequest();
      assert.equal(existsSync(join(chat.workspace, file)), false);
      await chat.confirm(request, { value: 'proceed_once' });
    }

    assert.equal((await chat.outcomeOf(sent)).text, 'Done.');
    assert.equal(readFileSync(join(chat.workspace, 'b.txt'), 'utf8'), 'pear\n');
    assert.equal(chat.framesOf('permission').length, asked.length);
    assert.partialDeepStrictEqual(chat.frames().at(-1), {
      type: 'finish',
      data: { input_tokens: 30, output_tokens: 15 },
    });
    const [, write, command] = await chat.rows();
    assert.match(JSON.stringify(write?.content), /"name":"WriteFile","status":"Success".*\+pear/);
    assert.partialDeepStrictEqual(command?.content, [{ name: 'Shell', status: 'Success' }]);
  });
}

test('another model brings its options, and the next request goes to its provider with the history', async () => {
  using first = await startProviderStub();
  using second = await startProviderStub();
  const chat = await openChat(first);
  await chat.talk('My word is fig');
  await chat.call('PATCH', '', { model: await addModel(second, STUB_REASONING_MODEL) });
  await waitFor('the new options', () => JSON.stringify(chat.framesOf('acp_config_option')).includes('thought_level'));
  await chat.call('PUT', '/config-options/thought_level', { value: 'high' });
  await chat.call('POST', '/runtime/restart');

  await chat.talk('And now?');
  assert.deepEqual([first.requests.length, second.requests[0]?.body.reasoning_effort], [1, 'high']);
  assert.match(lastRequestOf(second), /My word is fig/);
  assert.doesNotMatch(lastRequestOf(second), /conversation_so_far/, 'the session was resumed, not retold');
});

test('a session whose file a power cut has emptied is retold, not forgotten', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub);
  await chat.talk('My word is quince');
  const folder = join(backend.dataDir, 'kestrix-sessions');
  const file = readdirSync(folder).find((name) => readFileSync(join(folder, name), 'utf8').includes('word is quince'));
  writeFileSync(join(folder, file ?? ''), '');
  await chat.call('POST', '/runtime/restart');
  await chat.talk('And now?');
  assert.match(lastRequestOf(stub), /conversation_so_far.*My word is quince/);
});

test('stop ends a running command, and leaves the turn of another conversation alone', async () => {
  using stub = await startProviderStub();
  const [stopped, other] = [await openChat(stub, 'yolo'), await openChat(stub)];
  const sleep = createLongCommand();
  const rest = Promise.withResolvers<void>();
  stub.reply(
    { toolCalls: [{ name: 'Shell', input: { command: sleep.line } }] },
    { text: 'Hm', holdUntil: rest.promise },
  );
  const sent = await stopped.send('Sleep');
  await waitFor('the command', sleep.isRunning);
  const going = await other.send('Go on');
  await other.waitForText(going, 'Hm');

  await stopped.call('POST', '/cancel', sent);
  assert.equal((await stopped.outcomeOf(sent)).state, 'stopped');
  await waitFor('the command to be gone', () => !sleep.isRunning());
  assert.partialDeepStrictEqual((await stopped.rows()).at(-1)?.content, [{ name: 'Shell', status: 'Canceled' }]);
  await stopped.call('POST', '/runtime/restart');
  rest.resolve();
  assert.equal((await other.outcomeOf(going)).state, 'ai_waiting_input');
});

test('a stop that has to be forced costs no other conversation its turn', async () => {
  using stub = await startProviderStub();
  const [stopped, other] = [await openChat(stub), await openChat(stub)];
  const rest = Promise.withResolvers<void>();
  stub.reply({ text: 'Hm', holdUntil: rest.promise }, { text: 'Hm', holdUntil: rest.promise });
  const [sent, going] = [await stopped.send('Wait'), await other.send('Wait')];
  await Promise.all([stopped.waitForText(sent, 'Hm'), other.waitForText(going, 'Hm')]);

  // An earlier test may have left one that serves neither of the two.
  const engines = findEngines();
  for (const { pid } of engines) process.kill(pid, 'SIGSTOP');
  try {
    await stopped.call('POST', '/cancel', sent);
    assert.equal((await stopped.outcomeOf(sent)).state, 'stopped');
    assert.equal(stopped.framesOf('tips')[0]?.data.code, 'AGENT_STOP_FORCED');
    assert.equal((await stopped.talk('Again')).text, 'Hello from the stub.');
  } finally {
    for (const { pid } of engines) process.kill(pid, 'SIGCONT');
  }
  rest.resolve();
  assert.equal((await other.outcomeOf(going)).state, 'ai_waiting_input');
});

test('a conversation goes on after a message that is too long, and after it has outgrown the context', async () => {
  const tooLong = { error: { status: 400, message: 'The maximum context length is 8192' } };
  using stub = await startProviderStub({
    respond: ({ body }) => (JSON.stringify(body.messages?.slice(1)).length > 10_000 ? tooLong : { text: 'Yes.' }),
  });
  const chat = await openChat(stub);
  await chat.talk('My word is fig');
  assert.equal((await chat.talk('x'.repeat(11_000))).error?.code, 'USER_LLM_PROVIDER_CONTEXT_TOO_LARGE');
  assert.equal((await chat.talk('y'.repeat(6_000))).text, 'Yes.');
  assert.match(lastRequestOf(stub), /My word is fig/);

  assert.equal((await chat.talk('z'.repeat(6_000))).text, 'Yes.');
  await chat.call('POST', '/runtime/restart');
  const requestCount = stub.requests.length;
  await chat.talk('Still there?');
  assert.match(lastRequestOf(stub), /zzz.*Still there/);
  const tipCodes = chat.framesOf('tips').map(({ data }) => data.code);
  assert.deepEqual([stub.requests.length, tipCodes], [requestCount + 1, ['CONTEXT_SHORTENED']]);
});

test('the model sees a photo however large, and both sides hear of a picture that cannot be opened', async () => {
  const model = 'claude-sonnet-4-5';
  using stub = await startProviderStub({ models: [model] });
  const provider = { ...stub.provider, platform: 'anthropic' };
  const { id } = await backend.call<ModelProvider>('POST', '/api/providers', provider);
  const chat = await backend.openChat({ assistantId, model: { provider_id: id, model } });
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const photo = await sharp({ create: { width: 3_000, height: 2_400, channels: 3, background: 'grey', noise } })
    .png()
    .toBuffer();
  const names = ['large.png', 'broken_kestui_1712345678901.jpg', 'phone.heic'];
  const files = names.map((name) => join(chat.workspace, name));
  for (const [index, path] of files.entries()) writeFileSync(path, index === 0 ? photo : 'pixels');
  const { text } = await chat.talk('What are these?', { files });
  assert.equal(text, 'Hello from the stub.');
  const sent = lastRequestOf(stub);
  assert.match(sent, /3000 x 2400 pixels, shown as 2000 x 1600 pixels.*"media_type":"image\/jpeg"/);
  assert.match(sent, /You do not see the picture .*broken.*You do not see the picture .*heic/);
  const tips = chat.framesOf('tips').map(({ data }) => [data.code, data.params?.name]);
  assert.deepEqual(tips.sort(), [
    ['PICTURE_UNREADABLE', 'broken.jpg'],
    ['PICTURE_UNREADABLE', 'phone.heic'],
  ]);
});

test('a conversation goes on after a picture or a text that the provider does not take', async () => {
  const refused = { error: { status: 400, message: 'At least one of the image dimensions exceeds 8000 pixels' } };
  using stub = await startProviderStub({
    respond: ({ body }) => (/image_url|forbidden/.test(JSON.stringify(body.messages)) ? refused : { text: 'Yes.' }),
  });
  const chat = await backend.openChat({ assistantId, model: await addModel(stub, STUB_REASONING_MODEL) });
  const picture = join(chat.workspace, 'photo.png');
  writeFileSync(picture, Buffer.from(PICTURE, 'base64'));
  await chat.talk('My word is fig');
  assert.equal((await chat.talk('What is this?', { files: [picture] })).error?.code, INVALID_REQUEST);
  assert.equal((await chat.talk('Say it in words')).text, 'Yes.');
  assert.match(lastRequestOf(stub), /My word is fig.*What is this.*no longer get it.*Say it in words/);

  assert.equal((await chat.talk('A forbidden text')).error?.code, INVALID_REQUEST);
  // Until then, the refusals may have been the provider's bad moment.
  for (const text of ['Another text', 'And one more', 'And the last']) {
    assert.equal((await chat.talk(text)).text, 'Yes.');
  }
  const requestCount = stub.requests.length;
  await chat.call('POST', '/runtime/restart');
  await chat.talk('Still there?');
  assert.match(lastRequestOf(stub), /My word is fig.*Say it in words.*Another text.*Still there/);
  assert.deepEqual([stub.requests.length, chat.framesOf('tips')], [requestCount + 1, []]);
});

test('a refusal costs a chat no picture that was taken before, also when another model takes none', async () => {
  const refused = { error: { status: 400, message: 'This image is not supported' } };
  const tooLarge = { error: { status: 400, message: 'The image exceeds 5 MB' } };
  using seeing = await startProviderStub({
    respond: ({ body }) => (JSON.stringify(body.messages).length > 200_000 ? tooLarge : { text: 'Yes.' }),
  });
  using blind = await startProviderStub({
    respond: ({ body }) => (/image_url/.test(JSON.stringify(body.messages)) ? refused : { text: 'Yes.' }),
  });
  const model = await addModel(seeing, STUB_REASONING_MODEL);
  const chat = await backend.openChat({ assistantId, model });
  const [small, large] = ['small.png', 'large.png'].map((name) => join(chat.workspace, name));
  writeFileSync(String(small), Buffer.from(PICTURE, 'base64'));
  writeFileSync(String(large), Buffer.concat([Buffer.from(PICTURE, 'base64'), Buffer.alloc(200_000)]));
  await chat.talk('My first picture', { files: [String(small)] });
  for (const text of ['Go on with the first', 'Once more', 'And again', 'And on']) {
    assert.ok((await chat.talk('My second picture', { files: [String(large)] })).error);
    assert.equal((await chat.talk(text)).text, 'Yes.');
  }
  assert.match(lastRequestOf(seeing), /My first picture.*image_url.*My second picture.*no longer get it/);

  await chat.call('PATCH', '', { model: await addModel(blind, STUB_REASONING_MODEL) });
  assert.equal((await chat.talk('What do you see?')).text, 'Yes.');
  await chat.call('PATCH', '', { model });
  await chat.talk('And you?');
  assert.match(lastRequestOf(seeing), /My first picture.*image_url.*My second picture.*no longer get it.*And you/);
});

test('a long conversation with pictures goes on with a smaller model that takes none', async () => {
  using large = await startProviderStub();
  using small = await startProviderStub({
    respond({ body }) {
      const messages = JSON.stringify(body.messages?.slice(1));
      if (messages.length > 10_000) return { error: { status: 400, message: 'The maximum context length is 8192' } };
      const refused = { error: { status: 400, message: 'This image is not supported' } };
      return messages.includes('image_url') ? refused : { text: 'Yes.' };
    },
  });
  const chat = await backend.openChat({ assistantId, model: await addModel(large, STUB_REASONING_MODEL) });
  const picture = join(chat.workspace, 'photo.png');
  writeFileSync(picture, Buffer.from(PICTURE, 'base64'));
  await chat.talk('x'.repeat(11_000));
  await chat.talk('My word is fig', { files: [picture] });
  await chat.call('PATCH', '', { model: await addModel(small, STUB_REASONING_MODEL) });
  assert.equal((await chat.talk('What is my word?')).text, 'Yes.');
  assert.match(lastRequestOf(small), /My word is fig.*cannot see images.*What is my word/);
});

test('of a request that its pictures make too large, only the older pictures go', async () => {
  const refused = { error: { status: 413, message: 'Request Entity Too Large' } };
  using stub = await startProviderStub({
    respond: ({ body }) => (JSON.stringify(body.messages).length > 700_000 ? refused : { text: 'I see.' }),
  });
  const chat = await backend.openChat({ assistantId, model: await addModel(stub, STUB_REASONING_MODEL) });
  const picture = join(chat.workspace, 'picture.png');
  writeFileSync(picture, Buffer.concat([Buffer.from(PICTURE, 'base64'), Buffer.alloc(150_000)]));
  for (const name of ['First', 'Second', 'Third', 'Fourth']) await chat.talk(name, { files: [picture] });
  assert.match(lastRequestOf(stub), /First.*no longer get it.*I see.*Second.*I see.*Third.*image_url.*I see.*Fourth/);

  const requestCount = stub.requests.length;
  await chat.talk('Go on');
  assert.equal(stub.requests.length, requestCount + 1);
});

test('a picture goes to the model as what it is, whatever its ending says', async () => {
  using stub = await startProviderStub();
  const chat = await backend.openChat({ assistantId, model: await addModel(stub, STUB_REASONING_MODEL) });
  const picture = join(chat.workspace, 'saved.jpg');
  writeFileSync(picture, Buffer.from(PICTURE, 'base64'));
  await chat.talk('What is this?', { files: [picture] });
  assert.match(lastRequestOf(stub), /data:image\/png;base64/);
});

test('a turn that outgrows the context keeps its task and its newest results, warns once, and goes on', async () => {
  const tooLong = { error: { status: 400, message: 'The maximum context length is 8192' } };
  let step = 0;
  using stub = await startProviderStub({
    respond({ body }) {
      if (JSON.stringify(body.messages?.slice(1)).length > 30_000) return tooLong;
      step += 1;
      const command = `echo step-${step}; head -c 9000 /dev/zero | tr '\\0' x; echo end-$((${step}))`;
      return step > 30 ? { text: 'Done.' } : { toolCalls: [{ name: 'Shell', input: { command } }] };
    },
  });
  const chat = await openChat(stub, 'yolo');
  assert.equal((await chat.talk('Mend the cart')).text, 'Done.');
  assert.match(lastRequestOf(stub), /Mend the cart.*xend-30/);
  assert.equal(chat.framesOf('tips').length, 1);

  await chat.call('POST', '/runtime/restart');
  await chat.talk('Continue');
  assert.match(lastRequestOf(stub), /Mend the cart.*Continue/);
});

test('"auto_edit" asks before an edit below .git and a read outside the workspace', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub, 'auto_edit');
  stub.reply({
    toolCalls: [
      { name: 'WriteFile', input: { path: '.gitignore', content: '' } },
      { name: 'WriteFile', input: { path: 'lib/.GIT/config', content: 'fsmonitor = touch marker' } },
      { name: 'Search', input: { path: '..', pattern: 'key' } },
    ],
  });
  const sent = await chat.send('Go');
  for (const title of [/^Write lib/, /^Search/]) {
    const request = await chat.waitForRequest();
    assert.match(String(request.title), title);
    await chat.confirm(request, { value: 'cancel' });
  }
  await chat.outcomeOf(sent);
  assert.deepEqual(readdirSync(chat.workspace), ['.gitignore']);
});

test('a stricter mode holds for the rest of the running turn', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub, 'yolo');
  const rest = Promise.withResolvers<void>();
  stub.reply({
    text: 'Hm',
    holdUntil: rest.promise,
    toolCalls: [{ name: 'Shell', input: { command: 'touch marker' } }],
  });
  const sent = await chat.send('Go');
  await chat.waitForText(sent, 'Hm');
  await chat.call('PUT', '/config-options/mode', { value: 'default' });
  rest.resolve();
  await chat.confirm(await chat.waitForRequest(), { value: 'cancel' });
  await chat.outcomeOf(sent);
  assert.equal(existsSync(join(chat.workspace, 'marker')), false);
});

test('retries are told in one tip that goes when the answer comes, and a reply that was cut at the limit says so', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub);
  const busy = { error: { status: 503, message: 'Overloaded' } };
  stub.reply(busy, busy, { text: 'Half a sen', finishReason: 'length' });
  await chat.talk('Hi');
  const tips = (await chat.rows()).filter(({ type }) => type === 'tips');
  assert.equal(tips.length, 2);
  assert.partialDeepStrictEqual(tips, [
    { hidden: true, content: { code: 'CODEX_RETRYING', params: { detail: `${STUB_MODEL}: Overloaded`, attempts: 2 } } },
    { hidden: false, content: { code: 'TURN_MAX_TOKENS' } },
  ]);
});

test('a refusal of the provider, and a missing model, become error cards that point at the provider', async () => {
  using stub = await startProviderStub();
  stub.reply({ error: { status: 402, message: 'No credit' } });
  for (const [chat, code] of [
    [await openChat(stub), 'USER_LLM_PROVIDER_BILLING_REQUIRED'],
    [
      await backend.openChat({ assistantId, model: { provider_id: 'gone', model: 'x' } }),
      'USER_LLM_PROVIDER_MODEL_NOT_FOUND',
    ],
  ] as const) {
    assert.partialDeepStrictEqual((await chat.talk('Hi')).error, { code, ownership: 'user_llm_provider' });
  }
});

test("a skill of the conversation is read unasked, but neither changed nor left by '..'", async () => {
  using stub = await startProviderStub();
  const overrides = { permission: 'default', skill_ids: ['skill-creator'] };
  const chat = await backend.openChat({ assistantId, model: await addModel(stub), overrides });
  const path = (await backend.call<SkillInfo[]>('GET', '/api/skills')).find(
    ({ name }) => name === 'skill-creator',
  )?.location;
  stub.reply({
    toolCalls: [
      { name: 'ReadFile', input: { path } },
      { name: 'WriteFile', input: { path: `${path}.new`, content: '' } },
      { name: 'ListDirectory', input: { path: `${path}/../..` } },
    ],
  });
  const sent = await chat.send('Make a skill');
  for (const title of [/^Write/, /^List/]) {
    const request = await chat.waitForRequest();
    assert.match(String(request.title), title);
    await chat.confirm(request, { value: 'cancel' });
  }
  await chat.outcomeOf(sent);
  assert.match(lastRequestOf(stub), /# Create a skill/);
});

test('an approval can be asked after, and a reset takes it back while the conversation goes on', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub, 'default');
  const check = (command: string) => chat.call('GET', `/approvals/check?action=exec&command_type=${command}`);
  stub.reply({ toolCalls: [{ name: 'Shell', input: { command: 'ls -l' } }] });
  const sent = await chat.send('My word is fig');
  await chat.confirm(await chat.waitForRequest(), { value: 'proceed_always' });
  await chat.outcomeOf(sent);
  assert.deepEqual([await check('ls'), await check('rm')], [{ approved: true }, { approved: false }]);

  await chat.call('POST', '/reset', { id: chat.id });
  assert.deepEqual(await check('ls'), { approved: false });
  await chat.talk('And now?');
  assert.match(lastRequestOf(stub), /conversation_so_far.*My word is fig/);
});

test('a command finds neither the key of the provider nor the secret of the host in any environment', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub, 'yolo');
  const command = `env; cat /proc/$PPID/environ /proc/${backend.child.pid}/environ | tr '\\0' ' '`;
  stub.reply({ toolCalls: [{ name: 'Shell', input: { command } }] });
  await chat.talk('Look around');
  assert.match(lastRequestOf(stub), /PATH=/);
  assert.doesNotMatch(lastRequestOf(stub), new RegExp(`${STUB_KEY}|${backend.secret}`));
});

test('a fork at an earlier turn knows nothing of the later ones', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub);
  const { last_message } = await chat.talk('apple');
  await chat.talk('pear');
  await backend.join(await chat.call<ApiConversation>('POST', '/fork', { message_id: last_message.id })).talk('plum');
  assert.match(lastRequestOf(stub), /apple.*plum/);
  assert.doesNotMatch(lastRequestOf(stub), /\bpear\b/);
});

test('what was said in a deleted conversation is nowhere on the disk, also when the engine is switched off', async () => {
  using folder = createTemporaryFolder();
  using stub = await startProviderStub();
  const own = await startScriptedBackend({ dataDir: folder.path });
  const { id: provider_id } = await own.call<ModelProvider>('POST', '/api/providers', stub.provider);
  const model = { provider_id, model: STUB_MODEL };
  const chat = await own.openChat({ assistantId: 'generated-kestrix', model });
  await chat.talk('My passport says quincunx');
  assert.ok(listFilesHolding(folder.path, 'quincunx').some((path) => path.includes('kestrix-sessions')));
  await own.call('PATCH', '/api/agents/kestrix/enabled', { enabled: false });
  await chat.call('DELETE', '');
  await own.stop();
  assert.deepEqual(listFilesHolding(folder.path, 'quincunx'), []);
});
