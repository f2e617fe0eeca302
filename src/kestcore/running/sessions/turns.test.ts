import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import sharp from 'sharp';
import { createChat, createLongCommand } from '../../../../test/support/chat.ts';
import { PICTURE } from '../../../../test/support/scripted-agent/samples.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import {
  findAssistantOf,
  registerScriptedAgent,
  SCRIPTED_AGENT,
} from '../../../../test/support/scripted-conversation.ts';
import { seedConversations, textRow } from '../../../../test/support/seed.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { ManagedAgent } from '../../../common/records/agent.ts';
import type { Assistant } from '../../../common/records/assistant.ts';
import type { ApiConversation } from '../../../common/records/conversation.ts';
import type { McpServer } from '../../../common/records/mcp.ts';
import type { MessageStatusChange, UserMessageCreated } from '../../../common/records/message.ts';
import type { TurnCompletedEvent } from '../../../common/records/turn.ts';

const backend = await startScriptedBackend();
after(() => backend.stop());

test('two windows see the same turn, spread in time and in the agreed order', async () => {
  const chat = await backend.openChat();
  using socket = await backend.openSocket();
  const second = createChat(backend, socket, await chat.read());
  const sent = await chat.send('slow 5 60');
  assert.deepEqual([sent.runtime.state, sent.runtime.turn_id], ['running', sent.turn_id]);

  const [end] = await Promise.all([chat.outcomeOf(sent), second.outcomeOf(sent)]);
  assert.equal(end.text, 'word0 word1 word2 word3 word4 ');
  assert.deepEqual([end.state, end.runtime.state, end.runtime.turn_id], ['ai_waiting_input', 'idle', null]);
  assert.deepEqual(second.frames(), chat.frames());
  const order = socket.frames
    .filter(({ name, data }) => data.turn_id === sent.turn_id || name === 'message.userCreated')
    .map(({ name, data }) => data.type ?? name);
  assert.deepEqual(
    [...new Set(order)],
    ['message.userCreated', 'start', 'request_trace', 'content', 'finish', 'turn.completed'],
  );
  assert.ok(new Set(chat.framesOf('content').map((frame) => frame.created_at)).size > 1);
});

test('what is said after the clock was set back comes after what was said before', async () => {
  using folder = createTemporaryFolder();
  const old = textRow('old', { created_at: Date.now() + 5 * 3_600_000 });
  seedConversations(folder.path, [{ id: 'ahead', rows: [old] }]);
  await using seeded = await startScriptedBackend({ dataDir: folder.path });
  const chat = seeded.join(await seeded.call<ApiConversation>('GET', '/api/conversations/ahead'));
  // The turn fails for want of a model, which is a row like any other.
  await chat.talk('Hello');
  const times = (await chat.rows()).map((row) => row.created_at);
  assert.equal(times.length, 3);
  assert.deepEqual(times, [...new Set(times)].toSorted());
  assert.equal(seeded.socket.received<UserMessageCreated>('message.userCreated')[0]?.created_at, times[1]);
});

test('whatever adds a row splits the text, and the stored rows are split as the frames were', async () => {
  const chat = await backend.openChat();
  const { turn_id } = await chat.talk('think a b ; say {} ; tool ; say two ; plan 1 ; diff ; run echo hi');
  const rows = (await chat.rows()).slice(1);

  const kinds = 'thinking text acp_tool_call text plan acp_tool_call acp_tool_call acp_terminal_output text';
  assert.equal(rows.map(({ type }) => type).join(' '), kinds);
  assert.ok(rows.every((row) => row.backend_turn_id === turn_id));
  const streamed = chat.frames(turn_id).filter(({ type }) => type !== 'start' && type !== 'request_trace');
  assert.deepEqual(
    rows.map((row) => row.msg_id),
    [...new Set(streamed.map((frame) => frame.msg_id))],
  );
  assert.partialDeepStrictEqual(
    rows.map((row) => row.content),
    [
      { content: 'a b ', status: 'done' },
      { content: '{}' },
      { update: { title: 'Search the project', status: 'completed', content: [{ content: { text: 'last line' } }] } },
      { turn_id, entries: [{ status: 'completed' }] },
      { update: { content: [{ type: 'diff', old_text: 'one\ntwo\n' }] } },
      { output: 'hi\n', exit_status: { exit_code: 0, signaled: false } },
    ],
  );

  await chat.talk('tool');
  const callIds = chat.framesOf('acp_tool_call').map(({ data }) => data.update.tool_call_id);
  assert.equal(new Set(callIds).size, 4, 'an id that the agent uses again names another call');
});

test('a page read in mid-turn and the frames after it give the text with no hole and no repeat', async () => {
  const chat = await backend.openChat();
  const sent = await chat.send('slow 3000 0.3');
  await chat.waitForText(sent, 'word50 ');
  const heard = chat.textOf(sent.turn_id);
  const row = (await chat.rows()).at(-1);
  assert.ok(row?.type === 'text' && row.content.content.startsWith(heard));

  const { text } = await chat.outcomeOf(sent);
  let joined = row.content.content;
  for (const { offset, data } of chat.framesOf('content')) {
    if (offset === joined.length && typeof data !== 'string') joined += data.content;
  }
  assert.equal(joined, Array.from({ length: 3000 }, (_, index) => `word${index} `).join(''));
  assert.equal(text, joined);
});

test('a message that is sent again under its name is taken once, also by a busy agent and after its turn', async () => {
  const chat = await backend.openChat();
  const name = { msg_id: 'chosen-by-the-window' };
  const [first, second] = await Promise.all([chat.send('slow 5 60', name), chat.send('slow 5 60', name)]);
  assert.deepEqual([first.msg_id, second.turn_id], [name.msg_id, first.turn_id]);
  await chat.outcomeOf(first);
  const late = await chat.send('slow 5 60', name);
  assert.deepEqual([late.turn_id, late.runtime.state], [first.turn_id, 'idle']);
  assert.equal((await chat.rows()).filter(({ position }) => position === 'right').length, 1);
});

test('stop ends the turn and its commands, and the next message is taken', async () => {
  const chat = await backend.openChat();
  const sleep = createLongCommand();
  const sent = await chat.send(`run ${sleep.line} & wait ; say too late`);
  await waitFor('the command', sleep.isRunning);
  await assert.rejects(chat.send('say more'), { status: 409, code: 'CONFLICT', message: /already running/ });
  assert.partialDeepStrictEqual(await chat.call('POST', '/cancel', { turn_id: 'old' }), {
    runtime: { state: 'running' },
  });
  assert.partialDeepStrictEqual(await chat.call('POST', '/cancel', sent), { runtime: { state: 'cancelling' } });

  assert.partialDeepStrictEqual(await chat.outcomeOf(sent), { state: 'stopped', text: '' });
  assert.equal(sleep.isRunning(), false);
  assert.equal(chat.frames(sent.turn_id).at(-1)?.type, 'finish');
  assert.partialDeepStrictEqual(chat.framesOf('acp_tool_call', sent.turn_id).at(-1)?.data, {
    update: { status: 'failed', is_cancelled: true },
  });
  assert.equal((await chat.talk('say again')).text, 'again');
});

test('stop ends what an agent does unprompted, also when it does not obey', async () => {
  const chat = await backend.openChat();
  await chat.talk('say Started ; later slow 1000 50');
  const turnId = await waitFor('the turn', async () => (await chat.read()).runtime?.turn_id);
  await waitFor('text', () => chat.textOf(turnId));
  await chat.call('POST', '/cancel', { turn_id: turnId });
  assert.equal((await chat.outcomeOf({ turn_id: turnId })).state, 'stopped');
  assert.equal((await chat.talk('recall')).text, 'I remember: ');
});

test('stop also ends a command that the agent runs by itself and would leave behind', async () => {
  const chat = await backend.openChat();
  const { text: pid } = await chat.talk('pid');
  const sleep = createLongCommand();
  const sent = await chat.send(`spawn ${sleep.line}`);
  await waitFor('the command', () => sleep.isRunning() && chat.framesOf('acp_tool_call').length > 0);
  await chat.call('POST', '/cancel', sent);
  await chat.outcomeOf(sent);
  await waitFor('the command to be gone', () => !sleep.isRunning());
  assert.equal((await chat.talk('pid')).text, pid);
});

test("stop spares an agent's MCP server that took a moment to start, and what that starts", async () => {
  const chat = await backend.openChat();
  const [browser, command] = [createLongCommand(), createLongCommand()];
  writeFileSync(join(chat.workspace, 'serve'), `sleep 4 ; ${browser.line}`);
  // Processes tell their age in whole seconds.
  const sent = await chat.send(`helper sh ${join(chat.workspace, 'serve')} ; wait 2500 ; spawn ${command.line}`);
  await waitFor('both', () => browser.isRunning() && command.isRunning());
  await chat.call('POST', '/cancel', sent);
  await chat.outcomeOf(sent);
  await waitFor('the command to be gone', () => !command.isRunning());
  assert.equal(browser.isRunning(), true);
});

test('an agent that ignores stop and SIGTERM is ended, and its session is resumed afterwards', async () => {
  const chat = await backend.openChat();
  const sent = await chat.send('remember kiwi ; hang');
  await chat.waitForText(sent, 'Noted.');
  await chat.call('POST', '/cancel', sent);
  assert.equal((await chat.outcomeOf(sent)).state, 'stopped');
  assert.equal(chat.framesOf('tips')[0]?.data.code, 'AGENT_STOP_FORCED');
  assert.equal((await chat.talk('recall')).text, 'I remember: kiwi');
});

test('a terminal can be killed while the turn goes on', async () => {
  const chat = await backend.openChat();
  const sleep = createLongCommand();
  const sent = await chat.send(`run ${sleep.line}`);
  await waitFor('the command', sleep.isRunning);
  const { data } = await waitFor('its card', () => chat.framesOf('acp_terminal_output')[0]);
  await chat.call('POST', `/terminals/${data.terminal_id}/kill`);

  assert.partialDeepStrictEqual(await chat.outcomeOf(sent), { state: 'ai_waiting_input' });
  assert.equal(chat.framesOf('acp_terminal_output').at(-1)?.data.exit_status?.signaled, true);
  assert.equal(sleep.isRunning(), false);
});

test('pausing all ends every running turn and counts them', async () => {
  const chats = await Promise.all([backend.openChat(), backend.openChat()]);
  const turns = await Promise.all(chats.map(async (chat) => ({ chat, sent: await chat.send('wait') })));
  assert.equal(await backend.call('GET', '/api/conversations/active-count'), 2);
  assert.deepEqual(await backend.call('POST', '/api/conversations/cancel-all'), { count: 2 });
  for (const { chat, sent } of turns) assert.equal((await chat.outcomeOf(sent)).state, 'stopped');
  assert.equal(await backend.call('GET', '/api/conversations/active-count'), 0);
});

for (const { name, script, flags, code, detail } of [
  { name: 'a crash', script: 'think ; crash', code: 'USER_AGENT_DISCONNECTED', detail: 'The script says to crash' },
  { name: 'an error answer', script: 'fail', code: 'UNKNOWN_UPSTREAM_ERROR' },
  { name: 'a missing sign-in', script: 'say hi', flags: ['--signed-out'], code: 'USER_AGENT_AUTH_REQUIRED' },
]) {
  test(`${name} ends the turn once, with an error that is stored`, async () => {
    const chat = await backend.openChat({ flags });
    const end = await chat.talk(script);
    assert.deepEqual([end.state, end.error?.code, end.error?.detail], ['error', code, detail]);
    assert.partialDeepStrictEqual((await chat.rows()).at(-1), { type: 'tips', content: { error: { code } } });
    const ends = backend.socket.received<TurnCompletedEvent>('turn.completed');
    assert.equal(ends.filter(({ session_id }) => session_id === chat.id).length, 1);
  });
}

test('a turn without a word says so', async () => {
  const chat = await backend.openChat();
  await chat.talk('nothing');
  assert.equal(chat.framesOf('tips')[0]?.data.code, 'ACP_EMPTY_TURN');
});

test('a workspace that has vanished is named', async () => {
  using folder = createTemporaryFolder();
  const chat = await backend.openChat({ extra: { workspace: folder.path } });
  rmSync(folder.path, { recursive: true });
  assert.equal((await chat.talk('say hi')).error?.workspacePath, folder.path);
  await assert.rejects(chat.call('POST', '/runtime/ensure'), { details: { workspace_path: folder.path } });
});

test("a chat's own temporary folder comes back when it was tidied away", async () => {
  const chat = await backend.openChat();
  await chat.talk('say hi');
  rmSync(chat.workspace, { recursive: true });
  assert.equal((await chat.talk('spawn touch new.txt')).state, 'ai_waiting_input');
  assert.ok(existsSync(join(chat.workspace, 'new.txt')));
});

test('an agent does not work on in a folder that was moved away, but in the one at its place', async () => {
  using parent = createTemporaryFolder();
  const [workspace, moved] = [join(parent.path, 'project'), join(parent.path, 'project (old)')];
  mkdirSync(workspace);
  const chat = await backend.openChat({ extra: { workspace } });
  await chat.talk('say hi');
  renameSync(workspace, moved);
  assert.equal((await chat.talk('spawn touch new.txt')).error?.workspacePath, workspace);
  mkdirSync(workspace);
  assert.equal((await chat.talk('spawn touch new.txt')).state, 'ai_waiting_input');
  assert.deepEqual([existsSync(join(workspace, 'new.txt')), existsSync(join(moved, 'new.txt'))], [true, false]);
});

for (const { name, flags, isRestarted } of [
  { name: 'an agent that was updated is started anew with the next message', flags: '', isRestarted: true },
  { name: 'an updated agent that would forget the chat stays', flags: '--basic', isRestarted: false },
]) {
  test(name, async () => {
    using folder = createTemporaryFolder();
    const program = join(folder.path, 'agent');
    const { command, args } = SCRIPTED_AGENT;
    function install(version: string): void {
      const line = [command, ...args].map((word) => `'${word}'`).join(' ');
      writeFileSync(`${program}.new`, `#!/bin/sh\nexec ${line} --release=${version} ${flags}\n`, { mode: 0o755 });
      renameSync(`${program}.new`, program);
    }
    install('1.0.0');
    const agent = await backend.call<ManagedAgent>('POST', '/api/agents/custom', { name, command: program });
    const chat = await backend.openChat({ assistantId: (await findAssistantOf(backend, agent.id)).id });
    const readPid = async () => (await chat.talk('pid')).text;

    const first = await readPid();
    assert.equal(await readPid(), first);
    install('2.0.0');
    assert.equal((await readPid()) !== first, isRestarted);
  });
}

test('an agent that refused for want of a sign-in is started anew with the next message', async () => {
  const chat = await backend.openChat();
  const { text: first } = await chat.talk('pid');
  assert.equal((await chat.talk('fail 401')).error?.code, 'USER_AGENT_AUTH_REQUIRED');
  assert.notEqual((await chat.talk('pid')).text, first);
});

test('a message in mid-turn is unread until the agent takes it up, or else begins the next turn', async () => {
  const chat = await backend.openChat({ flags: ['--steering'] });
  const waitForFile = (name: string) => `run until [ -e ${name} ]; do sleep 0.02; done`;
  const first = await chat.send(`say ready ; ${waitForFile('a')} ; listen ; ${waitForFile('b')}`);
  await chat.waitForText(first, 'ready');
  const statusOf = async (id: string) => (await chat.rows()).find((row) => row.msg_id === id)?.status;

  const steered = await chat.send('turn left');
  assert.deepEqual([steered.turn_id, await statusOf(steered.msg_id)], [first.turn_id, 'pending']);
  writeFileSync(join(chat.workspace, 'a'), '');
  await backend.socket.waitForEvent<MessageStatusChange>('message.statusChanged', (it) => it.msg_id === steered.msg_id);
  await chat.waitForText(first, 'Heard: turn left');
  assert.equal(await statusOf(steered.msg_id), 'finish');

  const late = [await chat.send('listen'), await chat.send('turn right')];
  writeFileSync(join(chat.workspace, 'b'), '');
  const next = await waitFor('the next turn', () => chat.framesOf('start')[1]?.turn_id);
  assert.equal((await chat.outcomeOf({ turn_id: next })).text, 'Heard: turn right');
  for (const { msg_id } of late) assert.equal(await statusOf(msg_id), 'finish');
});

test('a picture reaches the running turn before the word that was written after it', async () => {
  const chat = await backend.openChat({ flags: ['--steering'] });
  const photo = join(chat.workspace, 'photo.jpg');
  const size = { width: 1_900, height: 1_900, channels: 3, background: 'grey' } as const;
  await sharp({ create: { ...size, noise: { type: 'gaussian', mean: 128, sigma: 40 } } }).toFile(photo);
  const turn = await chat.send('say ready ; listen ; listen');
  await chat.waitForText(turn, 'ready');
  await chat.send('this', { files: [photo] });
  await chat.send('not that');
  assert.match((await chat.outcomeOf(turn)).text, /Heard: this.*Heard: not that/s);
});

test('what is written while an agent goes on by itself reaches it at once and in order', async () => {
  const chat = await backend.openChat({ flags: ['--steering'] });
  await chat.talk('say Started ; later slow 200 50');
  const turn_id = await waitFor('the turn', async () => (await chat.read()).runtime?.turn_id);
  await waitFor('its work', () => chat.textOf(turn_id));
  await chat.send('listen');
  await chat.send('turn left');
  assert.match((await chat.outcomeOf({ turn_id })).text, /Heard: turn left/);
});

test('attachments, mentions and selected skills reach the agent; the bubble gets only markers', async () => {
  const other = await backend.openChat({ name: 'Two\tlines\nof name' });
  await other.talk('say the word is quince');
  const chat = await backend.openChat();
  const [note, picture] = [join(chat.workspace, 'note.txt'), join(chat.workspace, 'dot.png')];
  writeFileSync(note, 'bytes');
  writeFileSync(picture, Buffer.from(PICTURE, 'base64'));

  const end = await chat.talk('context \n\n<user_selected_skills>Rhyme.</user_selected_skills>', {
    files: [{ kind: 'local', path: note }, picture],
    sessions: [{ id: other.id }],
  });
  for (const expected of ['quince', 'Rhyme.', `file://${note}`, readFileSync(picture, 'base64')]) {
    assert.ok(end.text.includes(expected), expected);
  }
  const created = backend.socket.received<UserMessageCreated>('message.userCreated').at(-1);
  const mention = `[[KEST_SESSIONS]]\nTwo lines of name\t${other.id}\t${other.workspace}\n[[/KEST_SESSIONS]]`;
  assert.equal(created?.content, `context\n\n${mention}\n\n[[KEST_FILES]]\n${note}\n${picture}`);
});

test('the rules reach the agent once, and of the MCP servers those that it can use', async () => {
  const { agent } = await registerScriptedAgent(backend, ['--tells-late']);
  await backend.call('POST', `/api/agents/${agent.id}/health-check`);
  const { id } = await backend.call<Assistant>('POST', '/api/assistants', { name: 'Poet', agent_id: agent.id });
  await backend.call('POST', '/api/skills/assistant-rule/write', { assistant_id: id, content: 'Always rhyme.' });
  const addServer = async (name: string, transport: object) =>
    (await backend.call<McpServer>('POST', '/api/mcp/servers', { name, transport, original_json: '{}' })).id;
  const mcp_ids = [
    await addServer('near', { type: 'stdio', command: 'true', args: [], env: {} }),
    await addServer('far', { type: 'http', url: 'http://127.0.0.1:9/mcp' }),
  ];
  const chat = await backend.openChat({ assistantId: id, overrides: { mcp_ids } });

  assert.equal((await chat.talk('/recall')).text, 'I remember: ');
  assert.match((await chat.talk('context')).text, /Always rhyme\..*"servers":\["near"[^\]]*\]/);
  assert.doesNotMatch((await chat.talk('context')).text, /Always rhyme/);
  const readStatuses = async () =>
    (await chat.read()).extra.mcp_statuses?.map(({ name, status }) => `${name} ${status}`).toSorted();
  assert.deepEqual(await readStatuses(), ['far unsupported', 'near loaded']);
  await chat.talk('later missing near');
  await waitFor('the failure', async () => (await readStatuses())?.includes('near failed'));
  // That it took long to fail is no work of the agent's.
  assert.equal((await chat.read()).runtime?.is_processing, false);
});

test('an archived conversation takes no message, and a deleted one leaves nothing running', async () => {
  const chat = await backend.openChat();
  await backend.call('POST', `/api/sidebar/conversation/${chat.id}/archive`);
  await assert.rejects(chat.send('say hi'), { code: 'CONVERSATION_ARCHIVED' });
  await backend.call('POST', `/api/sidebar/conversation/${chat.id}/unarchive`);

  const sleep = createLongCommand();
  const sent = await chat.send(`run ${sleep.line}`);
  await waitFor('the command', sleep.isRunning);
  await chat.call('DELETE', '');
  assert.equal(sleep.isRunning(), false);
  assert.equal((await chat.outcomeOf(sent)).state, 'stopped');
  await assert.rejects(chat.send('say hi'), { code: 'NOT_FOUND' });
});

test('a flood is kept in bounded rows and can be stopped, while another conversation is answered', async () => {
  const [loud, calm] = await Promise.all([backend.openChat(), backend.openChat()]);
  const flood = await loud.send('flood');
  await loud.waitForText(flood, 'flood');
  assert.equal((await calm.talk('slow 10 30')).state, 'ai_waiting_input');
  await waitFor('several rows', () => new Set(loud.framesOf('content').map((frame) => frame.msg_id)).size > 3);
  await loud.call('POST', '/cancel', flood);

  const { state, text } = await loud.outcomeOf(flood);
  assert.equal(state, 'stopped');
  assert.deepEqual(loud.framesOf('tips'), [], 'the stop was not stuck behind a backlog');
  assert.ok(loud.framesOf('content').every(({ offset = 0 }) => offset < 300_000));
  assert.equal(text.replaceAll('flood ... ', ''), '');
});
