import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { type Chat, createLongCommand } from '../../../../test/support/chat.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import { registerScriptedAgent } from '../../../../test/support/scripted-conversation.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { ManagedAgent } from '../../../common/records/agent.ts';
import type { ConfigOptionAnswer, ConfigOptionList } from '../../../common/records/config-option.ts';
import type { ApiConversation } from '../../../common/records/conversation.ts';

const backend = await startScriptedBackend();
after(() => backend.stop());

const registryIn = (dataDir: string) => join(dataDir, 'runtime/agent-process-registry.json');

function pidsOf(chat: Chat, dataDir = backend.dataDir): number[] {
  const { processes }: { processes: { pid: number; conversation_id: string }[] } = JSON.parse(
    readFileSync(registryIn(dataDir), 'utf8'),
  );
  return processes.filter(({ conversation_id }) => conversation_id === chat.id).map(({ pid }) => pid);
}

const ensure = (chat: Chat) => chat.call<ConfigOptionList>('POST', '/runtime/ensure');
const setOption = (chat: Chat, id: string, value: string) =>
  chat.call<ConfigOptionAnswer>('PUT', `/config-options/${id}`, { value });
const shownIn = ({ config_options }: ConfigOptionList, id: string) =>
  config_options.find((option) => option.id === id)?.current_value;
const fork = async (chat: Chat, message_id = '') =>
  backend.join(await chat.call<ApiConversation>('POST', '/fork', { message_id }));

test('three starts at once make one process; after a kill or a restart the session is resumed', async () => {
  const chat = await backend.openChat();
  const [options] = await Promise.all([ensure(chat), ensure(chat), ensure(chat)]);
  assert.equal(shownIn(options, 'flavour'), 'plain');
  assert.partialDeepStrictEqual(await chat.call('GET', '/slash-commands'), [{ name: 'recall' }]);
  const pid = Number((await chat.talk('pid')).text);
  assert.deepEqual(pidsOf(chat), [pid]);
  await chat.talk('remember fig');

  process.kill(pid, 'SIGKILL');
  await waitFor('the loss to be noticed', async () => (await chat.read()).runtime?.has_task === false);
  assert.equal((await chat.talk('recall')).text, 'I remember: fig');

  const before = pidsOf(chat);
  const sent = await chat.send('wait');
  assert.partialDeepStrictEqual(await chat.call('POST', '/runtime/restart'), { runtime: { state: 'idle' } });
  assert.equal((await chat.outcomeOf(sent)).state, 'stopped');
  assert.equal(new Set([pid, ...before, ...pidsOf(chat)]).size, 3);
  assert.equal((await chat.talk('recall')).text, 'I remember: fig');
});

test('a chat whose agent was deleted goes on, with its session, once one of the same name is added', async () => {
  const { agent, assistant } = await registerScriptedAgent(backend, [], 'Phoenix');
  const chat = await backend.openChat({ assistantId: assistant.id });
  await chat.talk('remember fig');
  await backend.call('DELETE', `/api/agents/custom/${agent.id}`);
  await assert.rejects(chat.call('POST', '/runtime/restart'), /was deleted/);
  await registerScriptedAgent(backend, [], 'Phoenix');
  assert.equal((await chat.talk('recall')).text, 'I remember: fig');
});

test('an agent that was wanted while it was switched off is not broken once it is on, and windows hear that it works', async () => {
  const { agent, assistant } = await registerScriptedAgent(backend, [], 'Resting');
  const chat = await backend.openChat({ assistantId: assistant.id });
  const readStatus = async () =>
    (await backend.call<ManagedAgent[]>('GET', '/api/agents/management')).find(({ id }) => id === agent.id)?.status;
  const enable = (enabled: boolean) => backend.call('PATCH', `/api/agents/${agent.id}/enabled`, { enabled });
  await enable(false);
  await assert.rejects(chat.call('POST', '/runtime/restart'), /switched off/);
  await enable(true);
  assert.equal(await readStatus(), 'unchecked');

  using events = await backend.openSocket();
  await chat.talk('say Hi');
  await events.waitForEvent('agents.changed');
  assert.equal(await readStatus(), 'online');
});

test('a key that is entered for an agent while a chat is open reaches it with the next message', async () => {
  const { agent, assistant } = await registerScriptedAgent(backend, [], 'Keyed');
  const chat = await backend.openChat({ assistantId: assistant.id });
  const askPid = async () => (await chat.talk('pid')).text;
  const setKey = (id: string, API_KEY: string) => backend.call('PUT', `/api/agents/custom/${id}`, { env: { API_KEY } });
  const pids = [await askPid()];
  await chat.talk('remember fig');
  await setKey(agent.id, 'wrong');
  pids.push(await askPid());
  await backend.call('DELETE', `/api/agents/custom/${agent.id}`);
  await setKey((await registerScriptedAgent(backend, [], 'Keyed')).agent.id, 'right');
  pids.push(await askPid());
  assert.equal(new Set(pids).size, 3);
  assert.equal((await chat.talk('recall')).text, 'I remember: fig');
});

test('an option counts as changed only when the agent shows it, and all but the mode wait for the end of a turn', async () => {
  const chat = await backend.openChat({ overrides: { model: 'large', permission: 'plan' } });
  const ignored = await setOption(chat, 'flavour', 'ignored');
  assert.deepEqual([ignored.confirmation, shownIn(ignored, 'flavour')], ['command_ack', 'plain']);
  const taken = await setOption(chat, 'thought_level', 'high');
  assert.deepEqual([taken.confirmation, shownIn(taken, 'thought_level')], ['observed', 'high']);
  await assert.rejects(setOption(chat, 'mode', 'unheard-of'), { status: 400 });

  const sent = await chat.send('say busy ; wait');
  await chat.waitForText(sent, 'busy');
  const waiting = await setOption(chat, 'model', 'small');
  assert.deepEqual([waiting.confirmation, shownIn(waiting, 'model')], ['pending_next_turn', 'large']);
  assert.equal((await setOption(chat, 'mode', 'yolo')).confirmation, 'observed');
  await chat.call('POST', '/cancel', sent);
  await chat.outcomeOf(sent);

  const expected = 'mode=yolo model=small thought_level=high flavour=plain';
  assert.equal((await chat.talk('options')).text, expected);
  const announced = chat.framesOf('acp_config_option').at(-1)?.data;
  assert.partialDeepStrictEqual(announced, { config_options: [{ current_value: 'yolo' }] });
  await chat.call('POST', '/runtime/restart');
  assert.equal((await chat.talk('options')).text, expected);
});

test('an agent with only modes and models gets options for them, and is told the past it cannot resume', async () => {
  const chat = await backend.openChat({ flags: ['--basic'], overrides: { permission: 'plan' } });
  assert.equal((await setOption(chat, 'model', 'large')).confirmation, 'observed');
  const { text, last_message } = await chat.talk('options');
  assert.match(text, /^mode=plan model=large/);
  await assert.rejects(fork(chat, last_message.id), { message: /FORK_UNSUPPORTED/ });
  assert.deepEqual(await chat.call('POST', '/side-question', { question: 'Why?' }), { status: 'unsupported' });

  await chat.call('POST', '/runtime/restart');
  assert.match((await chat.talk('context')).text, /User: options.*Assistant: mode=plan/);
});

for (const flags of [[], ['--marks-late']]) {
  test(`a fork knows what was said up to its point, and leaves the original as it was ${flags}`, async () => {
    const chat = await backend.openChat({ flags });
    const first = await chat.talk('remember apple');
    const second = await chat.talk('remember pear');
    assert.deepEqual((await chat.read()).fork_capability, { at_turn: true });
    // Leaves a tip at the end that belongs to no turn.
    await chat.call('PATCH', '', { extra: { session_mode: 'gone' }, merge_extra: true });
    await chat.call('POST', '/runtime/restart');

    const early = await fork(chat, first.last_message.id);
    assert.equal((await early.rows()).length, 2);
    assert.equal((await early.talk('recall ; remember plum')).text, 'I remember: appleNoted.');
    assert.equal((await (await fork(chat, second.last_message.id)).talk('recall')).text, 'I remember: apple pear');
    assert.equal((await chat.talk('recall')).text, 'I remember: apple pear');

    const sent = await chat.send('wait');
    await assert.rejects(fork(chat, first.last_message.id), { message: /FORK_TURN_IN_FLIGHT/ });
    await chat.call('POST', '/cancel', sent);
  });
}

test('an agent that has lost the session, as when the program behind an adapter dies, is started anew and remembers', async () => {
  const chat = await backend.openChat();
  await chat.talk('remember apple ; lose');
  assert.equal((await chat.talk('recall ; lose')).text, 'I remember: apple');
  await chat.call('PUT', '/config-options/mode', { value: 'plan' });
  assert.match((await chat.talk('options ; lose')).text, /mode=plan/);
  assert.partialDeepStrictEqual(await chat.call('POST', '/side-question', { question: 'Why?' }), { status: 'ok' });
  const { last_message } = await chat.talk('say Hi ; lose');
  assert.equal((await (await fork(chat, last_message.id)).talk('recall')).text, 'I remember: apple');
  assert.equal((await chat.rows()).filter(({ type }) => type === 'tips').length, 0);
});

test('a session that the agent resumes but no longer knows is followed by a new one, which is told the chat', async () => {
  const chat = await backend.openChat();
  await chat.talk('say My word is quince ; forget');
  assert.match((await chat.talk('context')).text, /conversation_so_far.*My word is quince/s);
  assert.doesNotMatch((await chat.talk('context')).text, /conversation_so_far/);
  const tips = (await chat.rows()).filter(({ type }) => type === 'tips');
  assert.partialDeepStrictEqual(tips, [{ content: { code: 'SESSION_FORGOTTEN' } }]);
});

test('a side question is answered from the context while the turn goes on, and leaves no trace', async () => {
  const chat = await backend.openChat({ overrides: { model: 'large', permission: 'yolo' } });
  await chat.call('POST', '/runtime/ensure');
  await setOption(chat, 'thought_level', 'high');
  const sent = await chat.send('remember lime ; wait');
  await chat.waitForText(sent, 'Noted.');
  const rows = await chat.rows();
  for (const [question, expected] of [
    ['recall', { status: 'ok', answer: 'I remember: lime' }],
    // Another model, or other tools, would cost as much as the whole chat anew.
    ['options', { status: 'ok', answer: 'mode=default model=large thought_level=high flavour=plain' }],
    ['write a.txt b', { status: 'toolsRequired' }],
    ['nothing', { status: 'noAnswer' }],
    [' ', { status: 'invalid' }],
  ]) {
    assert.deepEqual(await chat.call('POST', '/side-question', { question }), expected);
  }
  const { answer } = await chat.call<{ answer: string }>('POST', '/side-question', { question: 'context' });
  assert.match(answer, /"servers":\[.*"orvel"/);
  assert.deepEqual(await chat.rows(), rows);
  assert.equal((await chat.read()).runtime?.turn_id, sent.turn_id);
});

for (const [signal, mark] of [
  ['SIGKILL', { type: 'error', error: { code: 'KESTUI_STREAM_BROKEN' } }],
  // What the person has closed is not broken.
  ['SIGTERM', { type: 'info', code: 'TURN_CLOSED' }],
] as const) {
  test(`after ${signal} in mid-turn the text is there, the turn is marked, and the session goes on`, async () => {
    using folder = createTemporaryFolder();
    await using first = await startScriptedBackend({ dataDir: folder.path });
    const chat = await first.openChat();
    assert.equal(await chat.call('GET', '/usage'), null);
    const sleep = createLongCommand();
    await chat.send(`remember date ; usage 1500 128000 ; slow 3 5 ; run ${sleep.line}`);
    await waitFor('the command', () => sleep.isRunning() && chat.framesOf('acp_terminal_output').length > 0);
    const conversation = await chat.read();
    await first.stop(signal);

    await using second = await startScriptedBackend({ dataDir: folder.path });
    const again = second.join(conversation);
    await waitFor('the command to be gone', () => !sleep.isRunning());
    assert.partialDeepStrictEqual(
      (await again.rows()).map(({ content }) => content),
      [
        { content: 'Noted.word0 word1 word2 ' },
        { update: { status: 'failed' } },
        { exit_status: { signaled: true } },
        mark,
      ],
    );
    assert.deepEqual(await again.call('GET', '/usage'), { used: 1500, size: 128000 });
    assert.partialDeepStrictEqual(await again.read(), {
      runtime: { state: 'idle' },
      extra: { last_token_usage: { total_tokens: 1500 }, last_context_limit: 128000 },
    });
    assert.equal((await again.talk('recall')).text, 'I remember: date');
  });
}

test('a disk that takes nothing any more ends the turn and says so, and the next one begins when it does', {
  skip: process.platform !== 'linux',
}, async () => {
  await using own = await startScriptedBackend();
  const limitFiles = (size: string) =>
    execFileSync('prlimit', ['--pid', String(own.child.pid), `--fsize=${size}:unlimited`]);
  const chat = await own.openChat();
  const sent = await chat.send('slow 600 50');
  await chat.waitForText(sent, 'word3');
  limitFiles('0');
  const { state, error } = await chat.outcomeOf(sent);
  assert.deepEqual([state, error?.code], ['error', 'KESTUI_DISK_NOT_WRITABLE']);
  await assert.rejects(chat.send('say more'), { code: 'DISK_NOT_WRITABLE' });

  limitFiles('unlimited');
  assert.equal((await chat.talk('say ready')).text, 'ready');
  assert.partialDeepStrictEqual((await chat.rows())[2]?.content, { error: { code: 'KESTUI_DISK_NOT_WRITABLE' } });
});

for (const signal of ['SIGKILL', 'SIGTERM'] as const) {
  test(`what an agent has left running in groups of its own is gone after ${signal} and a new start`, async () => {
    using folder = createTemporaryFolder();
    await using first = await startScriptedBackend({ dataDir: folder.path });
    const chat = await first.openChat();
    const [server, command] = [createLongCommand(), createLongCommand()];
    const script = join(folder.path, 'serve');
    writeFileSync(script, `${server.line} >/dev/null 2>&1 &\nwhile [ -e ${script} ]; do sleep 0.1; done`);
    const countEntries = () => pidsOf(chat, folder.path).length;
    await ensure(chat);
    const served = await chat.send(`spawn sh ${script}`);
    await waitFor('the server to be noted', () => countEntries() === 2);
    rmSync(script);
    await chat.outcomeOf(served);
    await chat.send(`spawn ${command.line}`);
    await waitFor('both to be noted', () => countEntries() === 3 && server.isRunning() && command.isRunning());
    await first.stop(signal);

    await using _second = await startScriptedBackend({ dataDir: folder.path });
    await waitFor('both to be gone', () => !server.isRunning() && !command.isRunning());
  });
}

test('a start leaves alone an unrelated process that has got a registered id', async (t) => {
  using folder = createTemporaryFolder();
  const bystander = createLongCommand();
  const child = spawn('sh', ['-c', `exec ${bystander.line}`], { detached: true });
  t.after(() => child.kill());
  const file = registryIn(folder.path);
  mkdirSync(dirname(file));
  writeFileSync(file, JSON.stringify({ processes: [{ pid: child.pid, registered_at_ms: Date.now() - 60_000 }] }));

  await using _started = await startScriptedBackend({ dataDir: folder.path });
  assert.equal(bystander.isRunning(), true);
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { version: 1, processes: [] });
});

test('an unleased agent idles out, though never in a turn; a silent turn ends, though not while it asks', async () => {
  await using own = await startScriptedBackend();
  await own.call('PUT', '/api/settings/client', { 'acp.agentIdleTimeout': 0.025, 'acp.promptTimeout': 1.5 });
  const [leased, asking, idle] = await Promise.all([own.openChat(), own.openChat(), own.openChat()]);
  const sent = await asking.send('write a.txt b ; wait');
  const request = await asking.waitForRequest();
  // The idle time runs from the request to start, so a slow start could use it up before a later first beat.
  const heartbeat = setInterval(() => void leased.call('POST', '/active-lease'), 100);
  try {
    await ensure(leased);
    await ensure(idle);
    await waitFor('the idle agent to end', () => pidsOf(idle, own.dataDir).length === 0);
    assert.equal(pidsOf(leased, own.dataDir).length, 1);
  } finally {
    clearInterval(heartbeat);
  }

  await asking.confirm(request, 'allow');
  const end = await asking.outcomeOf(sent);
  assert.deepEqual([end.text, end.error?.code], ['I wrote a.txt.', 'USER_LLM_PROVIDER_TIMEOUT']);
});

test('an agent that runs a command in the background is not idle, and the chat tells when it is ended', async () => {
  await using own = await startScriptedBackend();
  await own.call('PUT', '/api/settings/client', { 'acp.agentIdleTimeout': 0.025 });
  const [working, idle, helped] = await Promise.all([own.openChat(), own.openChat(), own.openChat()]);
  const command = createLongCommand();
  await working.talk(`background ${command.line}`);
  // As an MCP server that is not up yet when the first message goes out.
  await helped.talk(`helper ${createLongCommand().line}`);
  // Codex keeps this program at hand from its first turn on.
  const partOfAgent = join(own.dataDir, 'codex-code-mode-host');
  symlinkSync('/bin/sleep', partOfAgent);
  await idle.talk(`background ${partOfAgent} 600`);
  await waitFor('the idle agents to end', () => [idle, helped].every((chat) => pidsOf(chat, own.dataDir).length === 0));
  assert.equal(command.isRunning(), true);
  await working.call('POST', '/runtime/restart');
  assert.equal(command.isRunning(), false);
  assert.partialDeepStrictEqual((await working.rows()).at(-1)?.content, { code: 'AGENT_WORK_ENDED' });
});

test('of the agents that were started by a look at their chat, only the last few stay; one that was put to use does', async () => {
  await using own = await startScriptedBackend();
  const chats = await Promise.all(Array.from({ length: 8 }, () => own.openChat()));
  const countAgents = () => chats.map((chat) => pidsOf(chat, own.dataDir).length).join('');
  for (const [index, chat] of chats.entries()) {
    await ensure(chat);
    if (index === 0) await setOption(chat, 'flavour', 'spicy');
    if (index === 1) await chat.talk('say hi');
  }
  await waitFor('the first unused one to end', () => countAgents() === '11011111');
});

test("a value of the agent's environment is taken out of the failure that it answers", async () => {
  const { agent, assistant } = await registerScriptedAgent(backend);
  await backend.call('PUT', `/api/agents/custom/${agent.id}`, { env: { KEY: 'script says' } });
  const chat = await backend.openChat({ assistantId: assistant.id });
  assert.equal((await chat.talk('fail')).error?.message, 'The [REDACTED] to fail');
});
