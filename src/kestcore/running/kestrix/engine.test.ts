import assert from 'node:assert/strict';
import { appendFileSync, existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { startTestEngine } from '../../../../test/support/kestrix-engine.ts';
import { MCP_SERVER_PATH } from '../../../../test/support/mcp-server.ts';
import { listProcesses } from '../../../../test/support/processes.ts';
import {
  STUB_KEY,
  STUB_MODEL,
  STUB_REASONING_MODEL,
  startProviderStub,
} from '../../../../test/support/provider-stub.ts';
import { startServer } from '../../../../test/support/site.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { isRecord } from '../../../common/values.ts';
import { readProviderFailure, SELECT_MODEL_METHOD } from '../../base/acp/kestrix-contract.ts';
import { forgetSession } from './service.ts';

const NEVER = new Promise<never>(() => {});
const folder = createTemporaryFolder();
const engine = await startTestEngine(folder.path);
after(() => engine.stop().then(folder.remove));

const failureOf = (turn: Promise<unknown>) =>
  turn.then(
    () => assert.fail('The turn succeeded'),
    (error: unknown) => readProviderFailure(isRecord(error) && error.data),
  );

function createSleeper() {
  const command = `sleep 600.${Math.floor(Math.random() * 1e9)}`;
  return { command, count: () => listProcesses().filter((each) => each.command === command).length };
}

test('a turn streams thoughts and text, shows the plan and reports the counts of the provider', async () => {
  const session = await engine.open();
  session.model.contextLimit = 128_000;
  const entries = [{ content: 'Greet', status: 'in_progress' }];
  session.stub.reply(
    { reasoning: 'Hm.', toolCalls: [{ name: 'UpdatePlan', input: { entries } }], usage: { input: 100, output: 20 } },
    { text: ['Hel', 'lo'], usage: { input: 130, output: 2 } },
  );
  const { stopReason, usage } = await session.prompt('Hi', { rules: 'Always rhyme.' });

  assert.deepEqual([stopReason, usage?.inputTokens, usage?.outputTokens], ['end_turn', 230, 22]);
  const shown = session.updates().filter(({ sessionUpdate }) => sessionUpdate !== 'session_info_update');
  assert.deepEqual(shown, [
    { sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text: 'Hm.' } },
    { sessionUpdate: 'usage_update', used: 120, size: 128_000 },
    { sessionUpdate: 'plan', entries: [{ ...entries[0], priority: 'medium' }] },
    { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'Hel' } },
    { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'lo' } },
    { sessionUpdate: 'usage_update', used: 132, size: 128_000 },
  ]);
  assert.match(String(session.stub.requests[0]?.body.messages?.[0]?.content), /Always rhyme\.$/);
});

test('a model that thinks for long and shows nothing gives signs of life', async () => {
  const session = await engine.open();
  const { promise, resolve } = Promise.withResolvers<void>();
  session.stub.reply({ thinksUntil: promise, toolCalls: [{ name: 'ListDirectory', input: {} }] });
  const turn = session.prompt('Think');
  await waitFor('two signs', () => session.updates().length > 1);
  assert.ok(session.updates().every(({ sessionUpdate }) => sessionUpdate === 'session_info_update'));
  resolve();
  await turn;
});

test('the thought level reaches the provider, and rests while the model takes none', async () => {
  const session = await engine.open({ model: STUB_REASONING_MODEL });
  await session.set('thought_level', 'high');
  await assert.rejects(session.set('thought_level', 'ultra'));
  await session.prompt('Think');
  assert.equal(session.stub.requests[0]?.body.reasoning_effort, 'high');

  using other = await startProviderStub({ models: ['plain'] });
  Object.assign(session.model, { name: 'plain', baseUrl: other.baseUrl });
  await session.prompt('Do not think');
  assert.equal(other.requests[0]?.body.reasoning_effort, undefined);
  const announced = session.updates().find((update) => update.sessionUpdate === 'config_option_update');
  assert.deepEqual(
    announced?.configOptions.map(({ id }) => id),
    ['mode'],
  );

  const model = { protocol: 'openai-chat', name: 'o3' };
  const rebuilt = await engine.agent.request(SELECT_MODEL_METHOD, { sessionId: session.sessionId, model });
  assert.match(JSON.stringify(rebuilt), /"currentValue":"high"/);
});

test('a refused key gives way to the next, and no key shows in a failure or on disk', async () => {
  const session = await engine.open();
  session.model.apiKeys = ['sk-revoked-key', STUB_KEY];
  await session.call({ name: 'ListDirectory', input: {} });
  assert.deepEqual(
    session.stub.requests.map(({ key }) => key),
    ['sk-revoked-key', STUB_KEY, STUB_KEY],
  );

  session.model.apiKeys = ['sk-revoked-key'];
  const failure = await failureOf(session.prompt('Again'));
  assert.equal(failure?.code, 'USER_LLM_PROVIDER_AUTH_FAILED');
  assert.equal(failure.message, 'Incorrect API key provided: [REDACTED]');
  const journal = join(folder.path, 'kestrix-sessions', `${session.sessionId}.jsonl`);
  assert.doesNotMatch(readFileSync(journal, 'utf8'), /sk-/);
  assert.equal(statSync(journal).mode & 0o077, 0);
});

test('while one key is at its limit the next one is asked at once', async () => {
  const session = await engine.open();
  using limited = await startProviderStub({
    keys: [],
    respond: ({ key }) =>
      key === STUB_KEY ? { text: 'Room' } : { error: { status: 429, message: 'Slow down', retryAfterMs: 900_000 } },
  });
  Object.assign(session.model, { baseUrl: limited.baseUrl, apiKeys: ['sk-limited', STUB_KEY] });
  await session.prompt('Hi');
  assert.equal(session.said(), 'Room');
});

for (const { cause, reply } of [
  // The provider wants to be asked again later than anybody would wait.
  { cause: 'RATE_LIMITED', reply: { error: { status: 429, message: 'Slow down', retryAfterMs: 900_000 } } },
  { cause: 'BILLING_REQUIRED', reply: { error: { status: 429, message: 'You exceeded your current quota' } } },
  { cause: 'CONTEXT_TOO_LARGE', reply: { error: { status: 400, message: 'The maximum context length is 8192' } } },
  { cause: 'MODEL_NOT_FOUND', reply: { error: { status: 404, message: 'The model x does not exist' } } },
  { cause: 'EMPTY_RESPONSE', reply: {} },
]) {
  test(`the provider's failure is told as ${cause}`, async () => {
    const session = await engine.open();
    session.stub.reply(reply);
    assert.equal((await failureOf(session.prompt('Hi')))?.code, `USER_LLM_PROVIDER_${cause}`);
  });
}

test('an answer that is cut short is not passed off as complete', async () => {
  const session = await engine.open();
  session.model.protocol = 'openai-chat';
  session.stub.reply(
    { text: 'Half', finishReason: 'length' },
    { toolCalls: [{ name: 'WriteFile', input: '{"path":"a' }], finishReason: null },
    { text: 'One ', finishReason: null },
    { text: 'two ', breaksOff: true },
    { text: 'three' },
  );
  assert.equal((await session.prompt('Hi')).stopReason, 'max_tokens');
  assert.equal((await session.prompt('Count')).stopReason, 'end_turn');
  assert.match(session.said(), /One two three$/);
  assert.match(JSON.stringify(session.sent()), /Count.*One .*connection broke.*two .*connection broke/);
});

test('what was read of an answer stays in the history when the model cannot go on with it', async () => {
  const session = await engine.open();
  await session.prompt('Hi');
  const error = { status: 500, message: 'model requires more system memory than is available' };
  session.stub.reply({ text: 'Once upon a time', breaksOff: true }, { error }, { error }, { error });
  await assert.rejects(session.prompt('Tell a story'));
  await session.prompt('Go on');
  assert.match(JSON.stringify(session.sent()), /Tell a story.*Once upon a time.*Go on/);
});

test('a server that is none of a model, or never tells that it has finished, is not asked for minutes', async () => {
  for (const { text, code } of [
    { text: 'All', code: 'KESTUI_STREAM_BROKEN' },
    { text: '', code: 'USER_LLM_PROVIDER_CONFIG_ERROR' },
  ]) {
    const session = await engine.open();
    session.stub.reply(...Array.from({ length: 9 }, () => ({ text, finishReason: null })));
    assert.equal((await failureOf(session.prompt('Hi')))?.code, code);
    assert.equal(session.stub.requests.length, 3);
  }
});

test('an answer is not paid for again because of what a gateway adds to its end, but goes on where it was cut', async () => {
  const say = (content: string, finish_reason?: string) => ({ choices: [{ delta: { content }, finish_reason }] });
  const cost = { type: 'cost' };
  for (const { events, expected } of [
    { events: [say('Yes', 'stop'), cost], expected: ['Yes', 1] },
    { events: [say('One '), cost, say('two ')], expected: ['One two three', 2] },
  ]) {
    const session = await engine.open();
    let count = 0;
    using gateway = await startServer((_, response) => {
      count += 1;
      response.writeHead(200, { 'content-type': 'text/event-stream' });
      const sent = count === 1 ? events : [say('three', 'stop')];
      response.end(sent.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(''));
    });
    session.model.baseUrl = `http://127.0.0.1:${gateway.port}`;
    await Promise.allSettled([session.prompt('Hi')]);
    assert.deepEqual([session.said(), count], expected);
  }
});

test('a model of another maker may write long files over the protocol of Claude, as far as its provider allows', async () => {
  const session = await engine.open({ protocol: 'anthropic', model: 'glm-5' });
  session.stub.reply({ error: { status: 400, message: 'max_tokens must be at most 8192' } });
  await session.prompt('Write a book');
  const limits = session.stub.requests.map(({ body }) => /"max_tokens":(\d+)/.exec(JSON.stringify(body))?.[1]);
  assert.deepEqual(limits, ['32000', '4096']);
});

test('Claude answers also under the name that a gateway gives it', async () => {
  const session = await engine.open({ protocol: 'anthropic', model: 'claude-sonnet-4.5' });
  await session.set('thought_level', 'high');
  await session.prompt('Hi');
  assert.equal(session.said(), 'Hello from the stub.');
  assert.equal(session.stub.requests.length, 2);
});

test('under such a name, too, a chat that is too long for Claude is not sent without end', async () => {
  const session = await engine.open({ protocol: 'anthropic', model: 'claude-sonnet-4.5' });
  const message = 'input length and `max_tokens` exceed context limit: 150000 + 64000 > 200000';
  await session.prompt('Hi');
  session.stub.reply(...Array.from({ length: 9 }, () => ({ error: { status: 400, message } })));
  assert.equal((await failureOf(session.prompt('Go on')))?.code, 'USER_LLM_PROVIDER_CONTEXT_TOO_LARGE');
});

test('a refusal that comes once and not for the length costs a chat nothing of its history', async () => {
  const { sessionId, prompt } = await engine.open();
  await prompt('I am Ana');
  const session = await engine.open({ fork: sessionId });
  session.stub.reply({ error: { status: 400, message: 'Failed to call a function' } });
  await session.prompt('Who am I?');
  assert.match(JSON.stringify(session.sent()), /I am Ana.*Who am I/);
});

test('a gateway that refuses for a moment costs at most the answers of that moment a part of the chat', async () => {
  const image = { type: 'image', mimeType: 'image/png', data: 'aW1hZ2U=' } as const;
  const error = { status: 400, message: 'Upstream request failed' };
  // The moment ends while it is tried what may have been meant: a picture, the message that failed, or the length.
  for (const { refusalCount, noticeCount } of [
    { refusalCount: 3, noticeCount: 0 },
    { refusalCount: 4, noticeCount: 0 },
    { refusalCount: 5, noticeCount: 1 },
  ]) {
    const session = await engine.open();
    await session.prompt('I am Ana');
    await session.prompt('I am 30');
    session.stub.reply(...Array.from({ length: refusalCount }, () => ({ error })));
    await assert.rejects(session.prompt([image, { type: 'text', text: 'This is my cat' }]));
    await session.prompt('It is called Mo');
    const notices = session.updates().filter(({ sessionUpdate }) => sessionUpdate === 'notice');
    assert.equal(notices.length, noticeCount);

    const resumed = await engine.open({ resume: session.sessionId });
    await resumed.prompt('Who are we?');
    assert.match(JSON.stringify(resumed.sent()), /I am Ana.*I am 30.*aW1hZ2U=.*my cat.*called Mo.*Who are we/);
    assert.equal(resumed.stub.requests.length, 1);
  }
});

for (const { server, error } of [
  { server: 'in its own words', error: 'Trying to keep the first 4161 tokens when context the overflows' },
  { server: 'in words that nobody knows', error: 'Nope' },
]) {
  test(`a small local model answers every message, though it refuses what is too long ${server}`, async () => {
    const session = await engine.open();
    using small = await startProviderStub({
      keys: [],
      respond: ({ body }) =>
        JSON.stringify(body).length > 4 * 4_096
          ? { error: { status: 400, message: '', body: { error } } }
          : { text: 'Yes' },
    });
    session.model.baseUrl = small.baseUrl;
    for (let count = 1; count <= 20; count += 1) {
      await session.prompt(`${count} ${'quince '.repeat(270)}`);
      assert.equal(session.said(), 'Yes'.repeat(count));
      assert.match(JSON.stringify(small.requests.at(-1)?.body.messages), new RegExp(`"${count - 1 || 1} quince`));
      // By now the chat has just been shortened.
      if (count === 7) await assert.rejects(session.prompt('quince '.repeat(2_400)));
    }
    assert.equal(session.updates().filter(({ sessionUpdate }) => sessionUpdate === 'notice').length, 1);
    assert.ok(small.requests.length < 60, 'few messages need a search');
  });
}

test('a gateway that repeats its refusal for a while is asked again afterwards, with less', async () => {
  const session = await engine.open();
  let endMs = 0;
  using gateway = await startProviderStub({
    keys: [],
    respond({ body }) {
      if (JSON.stringify(body.messages).length > 20_000) endMs ||= performance.now() + 1_000;
      const retryAfterMs = Math.ceil(endMs - performance.now());
      return retryAfterMs > 0
        ? { error: { status: 400, message: 'prompt is too long', retryAfterMs } }
        : { text: 'Yes' };
    },
  });
  session.model.baseUrl = gateway.baseUrl;
  await session.prompt('quince '.repeat(1_000));
  await session.prompt('quince '.repeat(1_000));
  await session.prompt('quince '.repeat(1_000));
  assert.equal(session.said(), 'YesYesYes');
});

test('a chat that began before its local server ran goes on with a model that wants roles to alternate', async () => {
  const session = await engine.open({ model: 'devstral-small' });
  const { baseUrl } = session.model;
  const closed = await startProviderStub();
  closed.stop();
  session.model.baseUrl = closed.baseUrl;
  assert.equal((await failureOf(session.prompt('Hi')))?.code, 'USER_LLM_PROVIDER_NETWORK_ERROR');
  session.model.baseUrl = baseUrl;
  await session.prompt('Anybody there?');
  assert.deepEqual(
    session.stub.requests.map(({ fault }) => fault),
    [undefined],
  );
  assert.match(JSON.stringify(session.sent()), /Hi.*Anybody there/);
});

test('each protocol is spoken at its own path, and a full address is used as it is', async () => {
  const session = await engine.open();
  for (const [protocol, isFullUrl, path] of [
    ['openai-chat', false, '/v1/chat/completions'],
    ['openai-responses', false, '/v1/responses'],
    ['anthropic', false, '/v1/messages'],
    ['gemini', false, '/v1/models/stub-chat:streamGenerateContent?alt=sse'],
    ['openai-compatible', true, '/v1'],
  ] as const) {
    Object.assign(session.model, { protocol, isFullUrl });
    await Promise.allSettled([session.prompt('Hi')]);
    assert.equal(session.stub.requests.at(-1)?.path, path);
  }
});

test('an image goes to every model but one whose provider has refused it, or for which they are switched off', async () => {
  const session = await engine.open();
  const image = { type: 'image', mimeType: 'image/png', data: 'aW1hZ2U=' } as const;
  const countNotices = () => session.updates().filter(({ sessionUpdate }) => sessionUpdate === 'notice').length;
  session.stub.reply({ error: { status: 400, message: 'unknown variant `image_url`, expected `text`' } });
  await session.prompt([image]);
  await session.prompt('What is it?');
  assert.deepEqual(
    session.stub.requests.map(({ body }) => JSON.stringify(body).includes('aW1hZ2U=')),
    [true, false, false],
  );
  assert.match(JSON.stringify(session.sent()), /cannot see images/);
  assert.equal(countNotices(), 1);
  await session.prompt([image]);
  assert.equal(countNotices(), 2, 'the next picture is not seen either');

  for (const [name, imageInput, isSent] of [
    [STUB_REASONING_MODEL, 'auto', true],
    [STUB_REASONING_MODEL, 'off', false],
    [STUB_MODEL, 'on', true],
  ] as const) {
    Object.assign(session.model, { name, imageInput });
    await session.prompt('And now?');
    assert.equal(JSON.stringify(session.sent()).includes('aW1hZ2U='), isSent);
  }
});

test('an address that has never answered is not waited for like a provider in trouble', {
  timeout: 60_000,
}, async () => {
  const session = await engine.open();
  const message = 'llama runner process has terminated';
  using broken = await startProviderStub({ keys: [], respond: () => ({ error: { status: 500, message } }) });
  session.model.baseUrl = broken.baseUrl;
  assert.equal((await failureOf(session.prompt('Hi')))?.message, message);
  broken.stop();
  assert.equal((await failureOf(session.prompt('Hi')))?.code, 'USER_LLM_PROVIDER_NETWORK_ERROR');
});

test('a stop ends the wait for a provider, of which the user hears', async () => {
  const session = await engine.open();
  session.stub.reply({ error: { status: 529, message: 'Overloaded', retryAfterMs: 90_000 } });
  const turn = session.prompt('Hi');
  await waitFor('the notice', () => JSON.stringify(session.updates()).includes('Overloaded'));
  await session.cancel();
  assert.equal((await turn).stopReason, 'cancelled');
  assert.equal(session.stub.requests.length, 1);
});

test('a stop ends the request of its session alone, and the model learns of it beside the text so far', async () => {
  const [stopped, other] = await Promise.all([engine.open(), engine.open()]);
  stopped.stub.reply({ text: 'Once upon', holdUntil: NEVER });
  const turn = stopped.prompt('Tell a story');
  await waitFor('the first words', () => stopped.said() === 'Once upon');
  await assert.rejects(stopped.prompt('Another'), /already running/);
  assert.equal((await other.prompt('Hi')).stopReason, 'end_turn');

  await stopped.cancel();
  assert.equal((await turn).stopReason, 'cancelled');
  await waitFor('the request to end', () => stopped.stub.requests[0]?.isAborted);
  await stopped.prompt('Go on');
  const [, told, ...rest] = stopped.sent().map(({ content }) => content);
  assert.match(String(told), /^Once upon\n\n\[This was stopped/);
  assert.deepEqual(rest, ['Go on']);
});

test('a stop ends every command of the turn, also one in the background or one that ignores the request', async () => {
  const session = await engine.open();
  const sleeper = createSleeper();
  const commands = [`${sleeper.command} &`, `trap '' TERM; ${sleeper.command} | cat`, 'touch later'];
  session.stub.reply({ toolCalls: commands.map((command) => ({ name: 'Shell', input: { command } })) });
  const turn = session.prompt('Sleep');
  await waitFor('both commands', () => sleeper.count() === 2);
  await session.cancel();
  assert.equal((await turn).stopReason, 'cancelled');
  await waitFor('both commands to end', () => sleeper.count() === 0);

  await session.prompt('Awake?');
  assert.deepEqual(
    session.sent().map(({ role }) => role),
    ['user', 'assistant', 'tool', 'tool', 'tool', 'assistant', 'user'],
  );
  assert.equal(session.asked.length, 2);
});

test('a stop does not wait for an open permission request', async () => {
  const session = await engine.open();
  session.decide = () => NEVER;
  session.stub.reply({ toolCalls: [{ name: 'Shell', input: { command: 'true' } }] });
  const turn = session.prompt('Run');
  await waitFor('the request', () => session.asked[0]);
  await session.cancel();
  assert.equal((await turn).stopReason, 'cancelled');
});

test('a killed engine leaves no command behind, and its session goes on in the next one', async () => {
  await using doomed = await startTestEngine(folder.path);
  const before = await doomed.open();
  const sleeper = createSleeper();
  await before.set('mode', 'yolo');
  const sleepBy = (command: string) => before.stub.reply({ toolCalls: [{ name: 'Shell', input: { command } }] });
  sleepBy(`${sleeper.command} > sleeper.log 2>&1 &`);
  await before.prompt('Sleep in the background');
  sleepBy(sleeper.command);
  const broken = assert.rejects(before.prompt('Sleep'));
  await waitFor('both commands', () => sleeper.count() === 2);
  await doomed.stop('SIGKILL');
  await broken;
  await waitFor('the command to end', () => sleeper.count() === 0);
  appendFileSync(join(folder.path, 'kestrix-sessions', `${before.sessionId}.jsonl`), '\n{"type":"mess');

  const resumed = await engine.open({ resume: before.sessionId });
  assert.equal(resumed.configOptions?.[0]?.currentValue, 'yolo');
  await resumed.prompt('Back');
  assert.deepEqual(
    resumed
      .sent()
      .slice(-5)
      .map(({ role }) => role),
    ['user', 'assistant', 'tool', 'assistant', 'user'],
  );
});

test('a server that ends with its session has time to save its data', async () => {
  const session = await engine.open();
  const server = "(trap 'sleep 0.5; touch saved; exit' TERM; while :; do sleep 0.05; done) >server.log 2>&1 &";
  await session.call({ name: 'Shell', input: { command: server } });
  await engine.agent.request('session/close', { sessionId: session.sessionId });
  assert.ok(existsSync(join(session.cwd, 'saved')));
});

test('what runs in the background ends with a chat that is deleted while its session is taken up again', async () => {
  const command = `${process.execPath} ${MCP_SERVER_PATH}; sleep 1`;
  const mcpServers = [{ name: 'slow-to-end', command: '/bin/sh', args: ['-c', command], env: [] }];
  const session = await engine.open({ mcpServers });
  const sleeper = createSleeper();
  await session.call({ name: 'Shell', input: { command: `${sleeper.command} > sleeper.log 2>&1 &` } });
  const resuming = engine.open({ resume: session.sessionId }).catch(() => {});
  await delay(200);
  forgetSession(folder.path, session.sessionId);
  await engine.agent.request('session/close', { sessionId: session.sessionId });
  await resuming;
  await waitFor('the end of the server', () => sleeper.count() === 0);
});

test('a server that refuses to end is not left behind when the engine ends before it', async () => {
  await using ending = await startTestEngine(folder.path);
  const session = await ending.open();
  const sleeper = createSleeper();
  const server = `(trap 'touch asked' TERM; while :; do sleep 0.05; done) >server.log 2>&1 & (trap '' TERM; exec ${sleeper.command}) >server.log 2>&1 &`;
  await session.call({ name: 'Shell', input: { command: server } });
  void ending.agent.request('session/close', { sessionId: session.sessionId }).catch(() => {});
  await waitFor('the request', () => existsSync(join(session.cwd, 'asked')));
  await ending.stop();
  await waitFor('the end of the server', () => sleeper.count() === 0);
});

test('a fork has the history up to its turn and lives on when its parent is deleted', async () => {
  const parent = await engine.open();
  await parent.prompt('One', { turnId: 'first' });
  await parent.prompt('Two', { turnId: 'second' });
  await assert.rejects(engine.open({ fork: parent.sessionId, throughTurnId: 'third' }), /no such turn/);
  const fork = await engine.open({ fork: parent.sessionId, throughTurnId: 'first' });

  await engine.agent.request('session/delete', { sessionId: parent.sessionId });
  await assert.rejects(engine.open({ resume: parent.sessionId }), { code: -32002 });
  await fork.prompt('Other');
  assert.deepEqual(
    fork.sent().map(({ content }) => content),
    ['One', 'Hello from the stub.', 'Other'],
  );
});
