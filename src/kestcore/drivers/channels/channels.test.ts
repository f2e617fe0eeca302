import assert from 'node:assert/strict';
import { globSync, readFileSync, statSync } from 'node:fs';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { PROTOCOLS } from '../../../../test/support/chat-platforms/protocols.ts';
import { type Protocol, SECRET, startStandIn, WRONG_SECRET } from '../../../../test/support/chat-platforms/stand-in.ts';
import { listConversations } from '../../../../test/support/conversations.ts';
import { registerScriptedAgent } from '../../../../test/support/scripted-conversation.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { ApiAuthorizedUser, ApiPairingRequest, ApiPluginStatus } from '../../../common/api/channel-mappers.ts';
import type { Assistant } from '../../../common/records/assistant.ts';
import type { Confirmation } from '../../../common/records/confirmation.ts';
import { READING_MS } from './chat/requests.ts';
import { cutText } from './chat/text.ts';

/** The real backend and the platform's real client, before a stand-in of the platform. */
async function startBot(plugin_id: string, protocol: Protocol) {
  const folder = createTemporaryFolder();
  const standIn = await startStandIn(plugin_id, protocol);
  const start = () => startTestBackend({ dataDir: folder.path, env: standIn.env });
  let backend = await start();
  let output = '';
  const call = <Answer>(method: string, path: string, body?: object) =>
    backend.call<Answer>(method, `/api/channel/${path}`, body);
  const { assistant } = await registerScriptedAgent(backend);
  await call('PUT', `settings/${plugin_id}/assistant`, { assistant_id: assistant.id });

  const readStatus = async () =>
    (await call<ApiPluginStatus[]>('GET', 'plugins')).find(({ type }) => type === plugin_id);
  const waitForStatus = (wanted: string) =>
    waitFor(`the status ${wanted}`, async () => (await readStatus())?.status === wanted);
  const enable = (secret = SECRET) =>
    call('POST', 'plugins/enable', { plugin_id, config: { credentials: protocol.toCredentials(secret) } });

  async function pair(user = 42): Promise<void> {
    standIn.write({ user, text: '/start' });
    const { code } = await waitFor('the code', async () => (await call<ApiPairingRequest[]>('GET', 'pairings'))[0]);
    await standIn.waitForText(new RegExp(code));
    await call('POST', 'pairings/approve', { code });
    await standIn.waitForText(/approved/);
  }

  async function crash(): Promise<void> {
    await backend.stop('SIGKILL');
    output += backend.getOutput();
    backend = await start();
    await waitForStatus('connected');
  }

  return {
    ...standIn,
    call,
    readStatus,
    waitForStatus,
    enable,
    pair,
    crash,
    getBackend: () => backend,
    listConversations: async () => (await listConversations(backend)).items,
    findFiles: (pattern: string) => globSync(`${folder.path}/**/${pattern}`).filter((path) => statSync(path).isFile()),
    getOutput: () => output + backend.getOutput(),
    async [Symbol.asyncDispose]() {
      await backend.stop();
      standIn[Symbol.dispose]();
      folder.remove();
    },
  };
}

async function startPairedBot() {
  const bot = await startBot('telegram', PROTOCOLS.telegram);
  await bot.enable();
  await bot.pair();
  return bot;
}

/** The backend learns a little later than we that its question has arrived, on a busy machine much later. */
const readQuestion = () => delay(READING_MS + 1_500);

for (const [plugin_id, protocol] of Object.entries(PROTOCOLS)) {
  test(`${plugin_id}: credentials are checked, only a paired user is served, and the bot outlasts outage and crash`, async () => {
    await using bot = await startBot(plugin_id, protocol);
    using socket = await bot.getBackend().openSocket();
    if (protocol.toTestBody) {
      const wrong = await bot.call<{ error: string }>('POST', 'plugins/test', {
        plugin_id,
        ...protocol.toTestBody(WRONG_SECRET),
      });
      assert.match(wrong.error, protocol.refusal);
      assert.equal(bot.state.checks, 1);
      assert.partialDeepStrictEqual(
        await bot.call('POST', 'plugins/test', { plugin_id, ...protocol.toTestBody(SECRET) }),
        { success: true },
      );
    }
    await assert.rejects(bot.enable(WRONG_SECRET), protocol.refusal);
    assert.partialDeepStrictEqual(await bot.readStatus(), { enabled: false, has_token: false });
    await bot.enable();
    await bot.waitForStatus('connected');

    await bot.pair();
    await socket.waitForEvent('channel.user-authorized');
    assert.equal(socket.received('channel.pairing-requested').length, 1);
    assert.deepEqual(await bot.listConversations(), []);

    bot.state.limitedCalls = 1;
    bot.write(bot.write({ text: 'say first' }));
    bot.write({ text: 'say unasked', group: 'silent' });
    await bot.waitForText(/^first$/);
    assert.partialDeepStrictEqual(await bot.listConversations(), [{ extra: { source: plugin_id } }]);
    if (plugin_id !== 'weixin') {
      bot.write({ text: 'write a.txt pear', group: 'mentioning' });
      await bot.waitForText(/Mention me in your answer/);
      bot.write({ text: 'no', group: 'mentioning' });
      bot.write({ text: 'say in the group', group: 'mentioning' });
      await bot.waitForText(/^in the group$/);
    }

    if (plugin_id !== 'dingtalk') {
      bot.write({ text: 'say seen', hasPicture: true });
      await bot.waitForText(/^seen$/);
      assert.match(bot.sent.at(-2) ?? '', /^Only the text/);
    }

    bot.setDown(true);
    await bot.waitForStatus('reconnecting');
    bot.setDown(false);
    await bot.waitForStatus('connected');
    await bot.crash();
    bot.write({ text: 'say second.md' });
    await bot.waitForText(/^second\.md$/);
    assert.deepEqual(
      bot.sent.filter((text) => /first|unasked/.test(text)),
      ['first'],
    );

    const [user] = await bot.call<ApiAuthorizedUser[]>('GET', 'users');
    await bot.call('POST', 'users/revoke', { user_id: user?.id });
    bot.sent.length = 0;
    bot.write({ text: 'say third' });
    await bot.waitForText(/pairing code/);
    assert.equal(bot.sent.length, 1);

    await bot.call('POST', 'plugins/disable', { plugin_id });
    assert.partialDeepStrictEqual(await bot.readStatus(), { enabled: false, connected: false, has_token: true });
    await bot.call('POST', 'plugins/enable', { plugin_id, config: {} });
    await bot.waitForStatus('connected');
    for (const text of [
      bot.getOutput(),
      JSON.stringify(socket.frames),
      ...bot.findFiles('*').map((path) => readFileSync(path, 'latin1')),
    ]) {
      assert.ok(!text.includes(SECRET) && !text.includes(WRONG_SECRET));
    }
  });
}

for (const [plugin_id, protocol] of Object.entries(PROTOCOLS).filter(([, { toFrame }]) => toFrame)) {
  test(`${plugin_id}: neither a socket that fails after it was given up nor rubbish harms the backend`, async () => {
    await using bot = await startBot(plugin_id, protocol);
    bot.state.holdsHandshakes = true;
    const enabling = bot.enable();
    const refuse = await waitFor('the handshake', () => bot.heldHandshakes[0]);
    await Promise.all([bot.call('POST', 'plugins/disable', { plugin_id }), enabling]);
    refuse();

    bot.state.holdsHandshakes = false;
    await bot.enable();
    bot.sendRubbish();
    await waitFor('an answer', () => bot.write({ text: 'Hello' }) && bot.sent[0]);
  });
}

test("Discord's refusal of the intents is passed on", async () => {
  await using bot = await startBot('discord', { ...PROTOCOLS.discord, onSocket: (socket) => socket.close(4014) });
  await assert.rejects(bot.enable(), /MESSAGE CONTENT/);
});

test('a Telegram bot that another program polls shows as not connected', async () => {
  const conflict = { ok: false, error_code: 409, description: 'Conflict: terminated by other getUpdates request' };
  await using bot = await startBot('telegram', {
    ...PROTOCOLS.telegram,
    answer: (request, stage) =>
      request.path.endsWith('getUpdates') ? [409, conflict] : PROTOCOLS.telegram.answer(request, stage),
  });
  await bot.enable();
  assert.partialDeepStrictEqual(await bot.readStatus(), {
    enabled: true,
    connected: false,
    error: conflict.description,
  });
});

test("an agent's questions are answered in the chat one by one, but never one for a secret", async () => {
  await using bot = await startPairedBot();
  for (const [text, answer] of [
    ['ask', /Which colour\?\n1. Red \(Warm\)\n2. Blue \(Cool\)/],
    ['2', /Which sizes/],
    ['1, 3', /"colour":"blue","sizes":\["S","L"\]/],
    ['secret', /only be answered in Orvel Rure/],
    ['no', /has 0 characters/],
  ] as const) {
    bot.write({ text });
    await bot.waitForText(answer);
    await readQuestion();
  }
});

test('after a crash in mid-turn each message has one turn and one answer', async () => {
  await using bot = await startPairedBot();
  using socket = await bot.getBackend().openSocket();
  bot.write({ text: 'say half ; wait' });
  bot.write({ text: 'say queued' });
  await socket.waitForEvent<{ type: string }>('message.stream', ({ type }) => type === 'content');
  await bot.crash();
  await bot.waitForText(/^queued$/);

  assert.match(bot.sent.slice(2).join('|'), /^half\n\nThe answer was interrupted[^|]*\|queued$/);
  const [conversation] = await bot.listConversations();
  const { items } = await bot
    .getBackend()
    .call<{ items: { position: string }[] }>('GET', `/api/conversations/${conversation?.id}/messages`);
  assert.equal(items.filter(({ position }) => position === 'right').length, 2);
});

test('a permission is asked in the chat and taken only from the user whose turn it is', async () => {
  await using bot = await startPairedBot();
  await bot.pair(43);
  bot.write({ text: 'write a.txt pear', group: 'mentioning' });
  await bot.waitForText(/asks for permission: Write a.txt/);
  bot.write({ user: 99, text: 'yes', group: 'mentioning' });
  bot.write({ user: 43, text: 'yes', group: 'mentioning' });
  await bot.waitForText(/You said: yes/);
  assert.deepEqual(bot.findFiles('a.txt'), []);
  await readQuestion();
  bot.write({ text: 'Yes', group: 'mentioning' });
  await bot.waitForText(/I wrote a.txt/);

  bot.write({ text: 'write b.txt plum' });
  await bot.waitForText(/Write b.txt/);
  // The one before, sent twice.
  bot.write({ text: 'yes' });
  await bot.waitForText(/came before this could be read.*Write b.txt/s);
  await readQuestion();
  bot.write({ text: 'No, rather c.txt' });
  await bot.waitForText(/was not passed on.*Write b.txt/s);
  bot.write({ text: 'no' });
  await bot.waitForText(/I left b.txt alone/);
});

test("who writes while a window's request waits for its answer is told so, once, and answered after it", async () => {
  await using bot = await startPairedBot();
  bot.write({ text: 'say hello' });
  await bot.waitForText(/^hello$/);
  const [conversation] = await bot.listConversations();
  const call = <Answer>(method: string, path: string, body?: object) =>
    bot.getBackend().call<Answer>(method, `/api/conversations/${conversation?.id}/${path}`, body);
  await call('POST', 'messages', { content: 'write a.txt pear ; write b.txt plum' });
  bot.write({ text: 'say later' });
  await bot.waitForText(/waits for an answer in Orvel Rure/);
  for (const name of ['a.txt', 'b.txt']) {
    const { call_id } = await waitFor(`the request for ${name}`, async () =>
      (await call<Confirmation[]>('GET', 'confirmations')).find(({ title }) => title?.includes(name)),
    );
    await call('POST', `confirmations/${call_id}/confirm`, { msg_id: 'any', data: 'proceed_once' });
  }
  await bot.waitForText(/^later$/);
  assert.equal(bot.sent.filter((text) => /waits for an answer in Orvel Rure/.test(text)).length, 1);
});

test('a "yes" that was written while the platform was out of reach allows nothing that was asked meanwhile', async () => {
  await using bot = await startPairedBot();
  bot.write({ text: 'write a.txt pear ; write b.txt plum' });
  await bot.waitForText(/Write a.txt/);
  bot.setDown(true);
  await bot.waitForStatus('reconnecting');
  const [conversation] = await bot.listConversations();
  const requests = `/api/conversations/${conversation?.id}/confirmations`;
  const waitForRequest = (former?: string) =>
    waitFor('a request', async () =>
      (await bot.getBackend().call<Confirmation[]>('GET', requests)).find(({ id }) => id !== former),
    );
  const { id, call_id } = await waitForRequest();
  await bot.getBackend().call('POST', `${requests}/${call_id}/confirm`, { msg_id: 'any', data: 'proceed_once' });
  await waitForRequest(id);
  await readQuestion();
  bot.write({ text: 'yes' });
  bot.setDown(false);
  await bot.waitForText(/came before this could be read.*Write b.txt/s);
  assert.deepEqual(bot.findFiles('b.txt'), []);
  await readQuestion();
  bot.write({ text: 'yes' });
  await bot.waitForText(/I wrote b.txt/);
});

test("a chat never runs unattended, gets no scheduling tools, and follows the platform's assistant", async () => {
  await using bot = await startPairedBot();
  const backend = bot.getBackend();
  bot.write({ text: 'context' });
  await bot.waitForText(/"servers"/);
  const [conversation] = await bot.listConversations();
  assert.deepEqual(conversation?.extra.mcp_statuses, []);
  await backend.call('PUT', `/api/conversations/${conversation?.id}/config-options/mode`, { value: 'yolo' });
  bot.write({ text: 'options' });
  assert.match(await bot.waitForText(/^[^{]*mode=/), /mode=default/);

  await bot.call('PUT', 'settings/telegram/assistant', { assistant_id: 'gone' });
  bot.write({ text: 'say hello' });
  await bot.waitForText(/no longer available/);
  const { agent, assistant } = await registerScriptedAgent(backend, [], 'Other');
  await bot.call('PUT', 'settings/telegram/assistant', { assistant_id: assistant.id });
  bot.write({ text: 'say hello' });
  await bot.waitForText(/^hello$/);
  assert.equal((await bot.listConversations())[0]?.assistant?.id, assistant.id);

  // Permissions that its owner has fixed for an assistant hold in a chat, too.
  const defaults = { permission: { mode: 'fixed', value: 'plan' } };
  const careful = await backend.call<Assistant>('POST', '/api/assistants', {
    name: 'Careful',
    agent_id: agent.id,
    defaults,
  });
  await bot.call('PUT', 'settings/telegram/assistant', { assistant_id: careful.id });
  bot.write({ text: 'options' });
  await bot.waitForText(/^[^{]*mode=plan/);
});

test('a crowd of strangers gets a limited number of codes, and a used code is refused', async () => {
  await using bot = await startPairedBot();
  for (let user = 100; user < 130; user += 1) bot.write({ user, text: 'say let me in' });
  bot.write({ text: 'say last' });
  await bot.waitForText(/^last$/);
  const pairings = await bot.call<ApiPairingRequest[]>('GET', 'pairings');
  assert.equal(pairings.length, 20);
  const { code } = pairings[0] ?? {};
  await bot.call('POST', 'pairings/reject', { code });
  await bot.waitForText(/rejected/);
  await assert.rejects(bot.call('POST', 'pairings/approve', { code }), { code: 'NOT_FOUND' });
});

test('a long answer is cut between words, and never inside a character', () => {
  assert.deepEqual(cutText('one two three four', { maxTextLength: 10 }), ['one two', 'three four']);
  assert.deepEqual(cutText('ab😀😀', { maxTextLength: 5 }), ['ab😀', '😀']);
});

test('code that needs several messages is code in each of them, where it would otherwise be read as markup', () => {
  const cut = (text: string) => cutText(text, { maxTextLength: 40, hasMarkup: true });
  const [first, second] = ['def __init__(self):', 'self.__a = __b__'];
  assert.deepEqual(cut(`\`\`\`py\n${first}\n${second}\n\`\`\`\nDone.`), [
    `\`\`\`py\n${first}\n\`\`\``,
    `\`\`\`py\n${second}\n\`\`\`\nDone.`,
  ]);
  // No empty block where the cut falls on its end.
  assert.deepEqual(cut(`\`\`\`\n${first}\n\`\`\`\nAnd this is all of it.`), [
    `\`\`\`\n${first}\n\`\`\``,
    'And this is all of it.',
  ]);
});
