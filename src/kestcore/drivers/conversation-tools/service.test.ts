/*
 * Tests the tools with which an agent publishes files and writes to other conversations, from a
 * real backend down to the stored rows and files. Provider stubs play the model: a test queues
 * replies with tool calls, lets a chat talk, then looks at the artifacts, the rows, the socket
 * events or the last request the stub got. Replies held open by a promise keep a conversation
 * busy, which is how letters are made to wait. Most tests share one backend and so open chats of
 * their own.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { after, test } from 'node:test';
import { type ProviderStub, STUB_MODEL, startProviderStub } from '../../../../test/support/provider-stub.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import { findAssistantOf } from '../../../../test/support/scripted-conversation.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { Artifact } from '../../../common/records/artifact.ts';
import type { ApiConversation, SessionRateLimit } from '../../../common/records/conversation.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';

const backend = await startScriptedBackend();
after(() => backend.stop());
const assistantId = (await findAssistantOf(backend, 'kestrix')).id;

/**
 * Registers the stub as a provider and opens a chat on its model. The crash test passes its own
 * backend as the last argument.
 */
async function openChat(stub: ProviderStub, name = 'Plans', permission = 'yolo', where = backend) {
  const model = {
    provider_id: (await where.call<ModelProvider>('POST', '/api/providers', stub.provider)).id,
    model: STUB_MODEL,
  };
  return where.openChat({ assistantId, name, model, overrides: { permission } });
}

const write = (path: string, content: string) => ({ name: 'WriteFile', input: { path, content } });
const publish = (input: object) => ({ name: 'mcp__orvel__orvel_publish_output', input });
const tell = (conversation_id: string, message: string) => ({
  toolCalls: [{ name: 'mcp__orvel__orvel_send_message', input: { conversation_id, message } }],
});
/**
 * After tool calls the model is asked again with their results at the end, so this is the result
 * of the last call. It must be read before the stub gets another request.
 */
const lastResultOf = (stub: ProviderStub) => String(stub.requests.at(-1)?.body.messages?.at(-1)?.content);

test('a file that is published twice is one deliverable, whose versions each have their own file', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub, 'Report', 'auto_edit');
  // The same call is used twice while the file changes in between, so only the content tells the
  // versions apart.
  const output = publish({ path: 'report.md' });
  // The path outside the workspace comes last, so that its refusal is what lastResultOf finds.
  stub.reply({
    toolCalls: [write('report.md', 'one'), output, write('report.md', 'two'), output, publish({ path: '../x' })],
  });
  const { turn_id } = await chat.talk('Write a report');
  assert.match(lastResultOf(stub), /is outside/);

  const [deliverable, ...others] = await chat.call<Artifact<'deliverable'>[]>('GET', '/artifacts');
  const versions = deliverable?.payload.versions ?? [];
  // Publishing one path twice must add a version, not a second deliverable.
  assert.deepEqual(others, []);
  assert.deepEqual(
    versions.map(({ file_path, source_run_id }) => [readFileSync(file_path, 'utf8'), source_run_id]),
    [
      ['one', turn_id],
      ['two', turn_id],
    ],
  );
  // The copies belong to the conversation and have to go with it.
  await chat.call('DELETE', '');
  assert.equal(
    versions.some(({ file_path }) => existsSync(file_path)),
    false,
  );
});

test('a slot that was announced is filled by its id', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub);
  // The first call has no path and only announces the slot; the last one names the same slot_id
  // and brings the file.
  stub.reply({
    toolCalls: [
      publish({ title: 'Logo', kind: 'image', slot_id: 'logo' }),
      write('a.svg', '<svg/>'),
      publish({ path: 'a.svg', slot_id: 'logo' }),
    ],
  });
  await chat.talk('Draw');
  // The socket is shared by the tests, so events of other chats are left out.
  const events = backend.socket
    .received<Artifact>('conversation.artifact')
    .filter((each) => each.conversation_id === chat.id);
  // The second event must carry the id of the first: the slot is updated to revision 2, not
  // replaced by a new artifact.
  assert.partialDeepStrictEqual(events, [
    { payload: { title: 'Logo', state: 'waiting', revision: 1 } },
    { id: events[0]?.id, payload: { title: 'Logo', state: 'ready', revision: 2 } },
  ]);
});

test('a slot that its turn leaves empty is no longer under way, and a later file still fills it', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub);
  const announce = { toolCalls: [publish({ title: 'Logo', kind: 'image', slot_id: 'logo', state: 'running' })] };
  const findState = async () => (await chat.call<Artifact<'deliverable'>[]>('GET', '/artifacts'))[0]?.payload.state;
  // The promise never settles, so the turn stays open until it is cancelled.
  stub.reply(announce, { text: 'Drawing', holdUntil: new Promise(() => {}) });
  const sent = await chat.send('Draw');
  // The text comes after the announcement, so once it shows, the slot exists.
  await chat.waitForText(sent, 'Drawing');
  assert.equal(await findState(), 'running');
  await chat.call('POST', '/cancel', sent);
  // The slot is settled when the turn ends, so the outcome is awaited before the state is read.
  await chat.outcomeOf(sent);
  assert.equal(await findState(), 'failed');

  // A new turn finds the failed slot by its slot_id and makes it ready.
  stub.reply({ toolCalls: [write('a.svg', '<svg/>'), publish({ path: 'a.svg', slot_id: 'logo' })] });
  await chat.talk('Go on');
  assert.equal(await findState(), 'ready');
});

test('a fork has the files that were delivered up to its message, and keeps them when the original goes', async () => {
  using stub = await startProviderStub();
  const chat = await openChat(stub);
  const deliver = (text: string) => ({ toolCalls: [write('a.md', text), publish({ path: 'a.md' })] });
  const versionsIn = async (where: typeof chat) =>
    (await where.call<Artifact<'deliverable'>[]>('GET', '/artifacts')).flatMap(({ payload }) => payload.versions);
  const fork = async (message_id: string) =>
    backend.join(await chat.call<ApiConversation>('POST', '/fork', { message_id }));
  stub.reply(deliver('one'), { text: 'Here it is.' });
  const first = await chat.talk('Write');
  stub.reply(deliver('two'), { text: 'There.' });
  const second = await chat.send('Again');
  await chat.outcomeOf(second);

  // One fork ends at the last message of the first turn, the other at the user's second message.
  // Both points lie before the second delivery, so either fork should hold only the version with
  // "one".
  const forks = [await fork(first.last_message.id ?? ''), await fork(second.msg_id ?? '')];
  // Deleted before the forks are read, so they pass only with files that do not depend on the
  // original.
  await chat.call('DELETE', '');
  for (const each of forks) {
    const [version, ...later] = await versionsIn(each);
    assert.deepEqual([readFileSync(version?.file_path ?? '', 'utf8'), later], ['one', []]);
  }
});

test('a message reaches only a mentioned conversation, waits while that is busy, and obeys the switch', async () => {
  using mine = await startProviderStub();
  using theirs = await startProviderStub();
  const [from, to] = [await openChat(mine), await openChat(theirs, 'Notes')];
  // Nothing has mentioned the other conversation yet, so this call has to be refused.
  mine.reply(tell(to.id, 'Psst'));
  await from.talk('Go');
  assert.match(lastResultOf(mine), /only to a conversation that the user has mentioned/);

  const rest = Promise.withResolvers<void>();
  theirs.reply({ text: 'Busy', holdUntil: rest.promise });
  // Waiting for the text makes sure that the turn is running when the letter is sent.
  await to.waitForText(await to.send('Work'), 'Busy');
  mine.reply(tell(to.id, 'Hello'));
  await from.talk('Greet them', { sessions: [{ id: to.id }] });
  assert.match(lastResultOf(mine), /queued/);
  // Ends the busy turn, which is what sets the queued letter going.
  rest.resolve();
  // The first two rows are the user's "Work" and the answer to it; the letter comes third.
  const letter = await waitFor('the message', async () => (await to.rows())[2]);
  // JSON writes a line break as a backslash and an n, and the pairs of dots match those two
  // characters.
  assert.match(JSON.stringify(letter.content), new RegExp(`KEST_SESSION_MESSAGE]]..from: Plans..${from.id}.*Hello`));

  await backend.call('PATCH', '/api/settings', { cross_session_message_enabled: false });
  mine.reply(tell(to.id, 'Again'));
  await from.talk('Once more');
  // Switched on again before the check, so that a failure here does not leave the shared backend
  // with messages off.
  await backend.call('PATCH', '/api/settings', { cross_session_message_enabled: true });
  assert.match(lastResultOf(mine), /switched messages between conversations off/);
});

// Both cases end the busy turn in a way other than a plain stop by the user, which would drop the
// waiting letters.
for (const { name, goOn } of [
  { name: 'another order', goOn: ['confirm', { value: 'cancel', reason: 'Do that instead' }] },
  { name: 'a new start of its agent', goOn: ['restart'] },
] as const) {
  test(`a message that waits for a busy conversation outlasts ${name}`, async () => {
    using mine = await startProviderStub();
    using theirs = await startProviderStub();
    // With the default permission the file write asks for confirmation, and the open request keeps
    // the turn busy.
    const [from, to] = [await openChat(mine), await openChat(theirs, 'Notes', 'default')];
    theirs.reply({ toolCalls: [write('a.md', 'one')] });
    await to.send('Work');
    const request = await to.waitForRequest();
    mine.reply(tell(to.id, 'Hello'));
    await from.talk('Greet them', { sessions: [{ id: to.id }] });
    if (goOn[0] === 'confirm') await to.confirm(request, goOn[1]);
    else await to.call('POST', '/runtime/restart');
    await waitFor('the message', async () => /KEST_SESSION_MESSAGE.*Hello/.test(JSON.stringify(await to.rows())));
    // Lets the turn that the letter started finish before the stubs are disposed of.
    await waitFor('the last turn', async () => !(await to.read()).runtime?.is_processing);
  });
}

test('a message that waits for a busy conversation outlasts a model that falls silent there', async () => {
  using mine = await startProviderStub();
  using theirs = await startProviderStub();
  const [from, to] = [await openChat(mine), await openChat(theirs, 'Notes')];
  // The short limit is meant for the next turn only. It is raised again once that turn is running,
  // so that the turn started by the letter has time enough; the running one still ends in an
  // error.
  await backend.call('PUT', '/api/settings/client', { 'acp.promptTimeout': 2 });
  theirs.reply({ text: 'Busy', holdUntil: new Promise(() => {}) });
  const sent = await to.send('Work');
  await to.waitForText(sent, 'Busy');
  await backend.call('PUT', '/api/settings/client', { 'acp.promptTimeout': 300 });
  mine.reply(tell(to.id, 'Hello'));
  await from.talk('Greet them', { sessions: [{ id: to.id }] });
  assert.equal((await to.outcomeOf(sent)).state, 'error');
  await waitFor('the message', async () => /KEST_SESSION_MESSAGE.*Hello/.test(JSON.stringify(await to.rows())));
});

test('messages that wait for a busy conversation outlast a crash, and arrive once and in order', async () => {
  // Both backends use this folder, so the second one finds what the first has stored.
  using folder = createTemporaryFolder();
  using mine = await startProviderStub();
  using theirs = await startProviderStub();
  let id: string;
  {
    await using first = await startScriptedBackend({ dataDir: folder.path });
    const [from, to] = [await openChat(mine, 'Plans', 'yolo', first), await openChat(theirs, 'Notes', 'yolo', first)];
    id = to.id;
    theirs.reply({ text: 'Busy', holdUntil: new Promise(() => {}) });
    await to.waitForText(await to.send('Work'), 'Busy');
    mine.reply(tell(id, 'One'), tell(id, 'Two'));
    await from.talk('Greet them', { sessions: [{ id }] });
    // SIGKILL leaves no time for tidying up, so the letters can come back only from what was
    // already on disk.
    await first.stop('SIGKILL');
  }
  await using second = await startScriptedBackend({ dataDir: folder.path });
  const chat = second.join(await second.call<ApiConversation>('GET', `/api/conversations/${id}`));
  const readLetters = async () =>
    (await chat.rows()).flatMap(
      ({ content }) => /KEST_SESSION_MESSAGE.*(One|Two)/.exec(JSON.stringify(content))?.[1] ?? [],
    );
  await waitFor('both messages', async () => (await readLetters()).length >= 2);
  // Comparing only after the chat has come to rest lets a letter that was delivered twice show up.
  await waitFor('the last turn', async () => !(await chat.read()).runtime?.is_processing);
  assert.deepEqual(await readLetters(), ['One', 'Two']);
});

test('two agents that answer each other for ever are reported, and run dry', async () => {
  // Filled after the stubs have started, because the chats need the stubs first. The replies look
  // the ids up when they are asked for.
  const ids: string[] = [];
  const answering = (other: number) =>
    startProviderStub({
      // A message from the other side is answered with a letter, and the tool's result with a
      // plain text that ends the turn.
      respond: ({ body }) =>
        body.messages?.at(-1)?.role === 'user' ? tell(ids[other] ?? '', 'Your turn') : { text: 'Sent.' },
    });
  using pings = await answering(1);
  using pongs = await answering(0);
  const [ping, pong] = [await openChat(pings, 'Ping'), await openChat(pongs, 'Pong')];
  ids.push(ping.id, pong.id);

  // Only Ping needs the mention; Pong may write back because it has been written to.
  await ping.send('Play', { sessions: [{ id: pong.id }] });
  const event = await backend.socket.waitForEvent<SessionRateLimit>('sessionMessage.rateLimited');
  const user = await backend.call<{ id: string }>('GET', '/api/system/current-user');
  // The two directions are counted apart, with ten letters allowed in each. Ping begins, so its
  // eleventh letter is refused before Pong can send an eleventh.
  assert.partialDeepStrictEqual(event, { user_id: user.id, from_name: 'Ping', to_conversation_id: pong.id });
  // The refused letter starts no turn on the other side, so the exchange dies out and no
  // conversation stays active.
  await waitFor('both to rest', async () => (await backend.call('GET', '/api/conversations/active-count')) === 0);
});
