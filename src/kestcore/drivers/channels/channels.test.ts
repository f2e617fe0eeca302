import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import type { WebSocket } from 'ws';
import { startBot, startPairedBot } from '../../../../test/support/chat-platforms/bot.ts';
import { createDiscord, createSlack, PROTOCOLS } from '../../../../test/support/chat-platforms/protocols.ts';
import { SECRET, WRONG_SECRET } from '../../../../test/support/chat-platforms/stand-in.ts';
import { registerScriptedAgent } from '../../../../test/support/scripted-conversation.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { ApiAuthorizedUser, ApiPairingRequest } from '../../../common/api/channel-mappers.ts';
import type { Assistant, AssistantDetail } from '../../../common/records/assistant.ts';
import { cutText } from './chat/text.ts';

const greetAsSecond = (socket: WebSocket) => socket.send('{"type":"hello","num_connections":2}');

for (const [plugin_id, protocol] of Object.entries(PROTOCOLS)) {
  test(`${plugin_id}: credentials are checked, only a paired user is served, and the bot outlasts outage, filter and crash`, async () => {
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
      await bot.readMessage(/Mention me in your answer/);
      bot.write({ text: 'no', group: 'mentioning' });
      bot.write({ text: 'say https://site.example/?q=secret', group: 'mentioning' });
      await bot.waitForText(/^https:/);
      assert.deepEqual(bot.openedLinks, []);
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
    bot.state.isFiltered = true;
    bot.write({ text: 'say filtered' });
    await bot.waitForStatus('reconnecting');
    bot.state.isFiltered = false;
    await bot.waitForText(/^filtered$/);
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

test('a Slack app without its scopes says what is missing, and so does one that loses its access', async () => {
  await using deaf = await startBot('slack', createSlack(['chat:write']));
  await assert.rejects(deaf.enable(), /lacks the bot scopes im:history, app_mentions:read\./);
  const slack = createSlack(['chat:write', 'im:history']);
  let isRevoked = false;
  await using half = await startBot('slack', {
    ...slack,
    answer: (request, stage) => (isRevoked ? slack.refuse('token_revoked') : slack.answer(request, stage)),
  });
  await half.enable();
  assert.match((await half.readStatus())?.error ?? '', /lacks the bot scopes app_mentions:read\./);
  await half.pair();

  isRevoked = true;
  half.write({ text: 'say kept' });
  await half.waitForStatus('error');
  assert.match((await half.readStatus())?.error ?? '', /token_revoked/);
  isRevoked = false;
  await half.enable();
  await half.waitForText(/^kept$/);
});

test('a message whose receipt is lost on the way is not posted twice where the platform can tell', async () => {
  for (const plugin_id of ['discord', 'lark'] as const) {
    await using bot = await startBot(plugin_id, PROTOCOLS[plugin_id]);
    await bot.enable();
    await bot.pair();
    bot.state.lostReceipts = 1;
    bot.write({ text: 'say once' });
    bot.write({ text: 'say next' });
    await bot.waitForText(/^next$/);
    assert.deepEqual(bot.sent.slice(2), ['once', 'next']);
  }
});

test('an answer that DingTalk holds back, though it says "200", is sent again', async () => {
  const { dingtalk } = PROTOCOLS;
  let held = 1;
  await using bot = await startBot('dingtalk', {
    ...dingtalk,
    answer: (request, stage) =>
      request.path.endsWith('/oToMessages/batchSend') && held-- > 0
        ? [200, { flowControlledStaffIdList: ['42'], invalidStaffIdList: [] }]
        : dingtalk.answer(request, stage),
  });
  await bot.enable();
  bot.write({ text: '/start', fields: { sessionWebhookExpiredTime: 1 } });
  await bot.waitForText(/pairing code/);
});

test('a Discord bot that may not read what was written before answers without replying', async () => {
  const { discord } = PROTOCOLS;
  await using bot = await startBot('discord', {
    ...discord,
    answer: (request, stage) =>
      request.body.message_reference
        ? [403, { code: 160002, message: 'Cannot reply without permission to read message history' }]
        : discord.answer(request, stage),
  });
  await bot.enable();
  bot.write({ text: '/start', group: 'mentioning' });
  await bot.waitForText(/pairing code/);
});

test('an answer that finds the WeChat session expired waits for the next login', async () => {
  const { weixin } = PROTOCOLS;
  let session: 'sound' | 'ending' | 'expired' = 'sound';
  await using bot = await startBot('weixin', {
    ...weixin,
    answer(request, stage) {
      if (session === 'ending' && request.path.endsWith('/sendmessage')) session = 'expired';
      return session === 'expired' ? [200, { errcode: -14, errmsg: 'session timeout' }] : weixin.answer(request, stage);
    },
  });
  await bot.enable();
  await bot.pair();
  session = 'ending';
  bot.write({ text: 'say kept' });
  await bot.waitForStatus('error');
  session = 'sound';
  await bot.enable();
  await bot.waitForText(/^kept$/);
});

test('a Discord bot goes on answering once a page on the way has asked it to sign in', async () => {
  const { discord } = PROTOCOLS;
  let pages = 0;
  await using bot = await startBot('discord', {
    ...discord,
    answer: (request, stage) =>
      request.path.endsWith('/messages') && pages-- > 0
        ? [401, {}, { 'content-type': 'text/html' }]
        : discord.answer(request, stage),
  });
  await bot.enable();
  await bot.pair();
  pages = 1;
  bot.write({ text: 'say hello' });
  await bot.waitForText(/^hello$/);
});

for (const { name, plugin_id, protocol, error } of [
  {
    name: 'a Discord bot that nobody has invited',
    plugin_id: 'discord',
    protocol: createDiscord([]),
    error: /in no Discord server/,
  },
  {
    name: 'a Slack bot that shares its messages with another program',
    plugin_id: 'slack',
    protocol: { ...PROTOCOLS.slack, onSocket: greetAsSecond },
    error: /only some of the messages/,
  },
]) {
  test(`${name} says so, though it is connected`, async () => {
    await using bot = await startBot(plugin_id, protocol);
    await bot.enable();
    const status = await bot.readStatus();
    assert.equal(status?.connected, true);
    assert.match(status.error ?? '', error);
  });
}

test('a message that the platform refuses shows in the status until another one gets through', async () => {
  const { lark } = PROTOCOLS;
  let lacksPermission = true;
  await using bot = await startBot('lark', {
    ...lark,
    answer: (request, stage) =>
      lacksPermission && request.path.includes('/messages')
        ? lark.refuse('Access denied. Required: im:message:send_as_bot')
        : lark.answer(request, stage),
  });
  await bot.enable();
  bot.write({ text: '/start' });
  const readError = async () => (await bot.readStatus())?.error;
  assert.match(await waitFor('the refusal', readError), /could not be sent.*im:message:send_as_bot/);
  lacksPermission = false;
  bot.write({ text: '/start' });
  await waitFor('the end of the warning', async () => (await readError()) === undefined);
});

test("a long text that Telegram's own programs have cut is one message", async () => {
  await using bot = await startPairedBot();
  const text = `say ${'x'.repeat(9_000)} end`;
  for (let start = 0; start < text.length; start += 4_096) bot.write({ text: text.slice(start, start + 4_096) });
  await bot.waitForText(/ end$/);
  assert.equal(bot.sent.slice(2).join(''), text.slice(4));
});

test('what Telegram tells of a chat, and the further pictures of an album, are no messages', async () => {
  await using bot = await startPairedBot();
  bot.write({ text: '', fields: { pinned_message: {} } });
  for (const text of ['say seen', '', '']) bot.write({ text, hasPicture: true, fields: { media_group_id: 'a' } });
  bot.write({ text: 'say next' });
  await bot.waitForText(/^next$/);
  assert.deepEqual(bot.sent.slice(3), ['seen', 'next']);
});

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

  // In the first mode of the first two, a model answers what a person would be asked; in that of the third, nobody.
  for (const [name, modes, asking] of [
    ['Like Codex', 'agent,read-only,workspace-write', 'workspace-write'],
    ['Like Claude', 'auto,manual,plan', 'manual'],
    ['Like Droid', 'auto-high,normal,spec', 'normal'],
    ['Like none of them', 'agent,plan', 'agent'],
  ] as const) {
    const reviewed = await registerScriptedAgent(backend, [`--modes=${modes}`], name);
    await bot.call('PUT', 'settings/telegram/assistant', { assistant_id: reviewed.assistant.id });
    bot.write({ text: `options of ${name}` });
    await bot.waitForText(new RegExp(`^[^{]*mode=${asking}`));
    const { preferences } = await backend.call<AssistantDetail>('GET', `/api/assistants/${reviewed.assistant.id}`);
    assert.equal(preferences.last_permission_value, undefined);
  }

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

test('a bot tells no thought whose first tag was lost, in none of the steps of a turn', async () => {
  await using bot = await startPairedBot();
  bot.write({ text: 'say Look it up</think>I will look. ; tool ; say Six and three</think>It is nine.' });
  assert.equal(await bot.waitForText(/nine/), 'I will look.\n\nIt is nine.');
});

test('a bot goes on with its files when its chat is archived, also once the archive is emptied', async () => {
  await using bot = await startPairedBot();
  bot.write({ text: 'write prices.csv 3' });
  await bot.readMessage(/Write prices.csv/);
  bot.write({ text: 'yes' });
  await bot.waitForText(/I wrote prices.csv/);
  const [former] = await bot.listConversations();
  await bot.getBackend().call('POST', `/api/sidebar/conversation/${former?.id}/archive`);
  bot.write({ text: 'say hello' });
  await bot.waitForText(/^hello$/);
  await bot.getBackend().call('DELETE', `/api/sidebar/archived/conversation/${former?.id}`);
  const [next] = await bot.listConversations();
  assert.notEqual(next?.id, former?.id);
  assert.equal(next?.extra.workspace, former?.extra.workspace);
  assert.equal(bot.findFiles('prices.csv').length, 1);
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

test('a table is shown in letters of one width where there is code, and left alone in code', () => {
  const table = '| Fruit | Kilos |\n|:--|--:|\n| fig | 1 |\n| pineapple | 12 |';
  const shown = '```\nFruit     | Kilos\n----------|------\nfig       | 1\npineapple | 12\n```';
  const text = (first: string) => `Here:\n\n${first}\n\nAs Markdown:\n\`\`\`md\n${table}\n\`\`\``;
  assert.deepEqual(cutText(text(table), { maxTextLength: 1_000, hasMarkup: true }), [text(shown)]);
  assert.deepEqual(cutText(table, { maxTextLength: 1_000 }), [table]);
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
