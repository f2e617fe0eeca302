/*
 * Runs a bot against simulated chat platforms: users write to it, a scripted assistant obeys
 * commands such as "say", "write" and "wait", and the tests look at what is posted and which files
 * come to exist. Messages without a user come from person 42, while 43 is paired by the tests that
 * need a second user. The order of waits matters: a check that a file is absent follows a reply
 * which shows that the message in question has been dealt with. Some tests also act through the
 * backend's API, in the place of a window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBot, startPairedBot } from '../../../../test/support/chat-platforms/bot.ts';
import { PROTOCOLS } from '../../../../test/support/chat-platforms/protocols.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { Confirmation } from '../../../common/records/confirmation.ts';

for (const [plugin_id, protocol] of Object.entries(PROTOCOLS).filter(([id]) => id !== 'weixin')) {
  test(`${plugin_id}: two people in one group, each with a question open, answer their own`, async () => {
    await using bot = await startBot(plugin_id, protocol);
    await bot.enable();
    await bot.pair();
    await bot.pair(43);
    const group = 'mentioning';
    // Chats are kept by user and chat id together, so these two people have separate queues in the
    // same group. That is why the second question can be asked while the first is still open.
    bot.write({ text: 'write a.txt pear', group });
    await bot.readMessage(/Write a.txt/);
    bot.write({ user: 43, text: 'write b.txt plum', group });
    await bot.readMessage(/Write b.txt/);
    // The waits above fix the order: the question for 42 comes first and the one for 43 second,
    // and the replies below rely on these positions.
    const questions = bot.posts.slice(-2);
    assert.deepEqual(
      questions.map(({ person }) => person),
      [42, 43],
    );

    // Where a platform tells what a message replies to, a "yes" to the other's question is
    // swallowed with a notice, and the writer's own question stays open for the next "yes".
    // Elsewhere the sender alone decides which question is meant.
    if (protocol.tellsReplies) {
      // The other's question is the last one, and no answer to it is one to their own.
      bot.write({ text: 'yes', group, repliesTo: questions[1] });
      await bot.waitForText(/not for you/);
      bot.write({ text: 'yes', group, repliesTo: questions[0] });
    } else bot.write({ text: 'yes', group });
    await bot.waitForText(/I wrote a.txt/);
    // The question about b.txt is still open here, so a "yes" that reached the wrong chat would
    // have written this file.
    assert.deepEqual(bot.findFiles('b.txt'), []);
    bot.write({ user: 43, text: 'no', group });
    await bot.waitForText(/I left b.txt alone/);
  });
}

for (const [plugin_id, protocol] of Object.entries({ telegram: PROTOCOLS.telegram, slack: PROTOCOLS.slack })) {
  test(`${plugin_id}: a question is answered in its own thread, and a message in another one waits its turn`, async () => {
    await using bot = await startBot(plugin_id, protocol);
    await bot.enable();
    await bot.pair();
    const [first, second] = [
      { group: 'mentioning', thread: 8 },
      { group: 'mentioning', thread: 9 },
    ] as const;
    bot.write({ text: 'write a.txt pear', ...first });
    await bot.readMessage(/Write a.txt/);
    // Thread 8 is being served, so this text from thread 9 is no answer in place. As it is neither
    // yes nor no, it is queued after the notice.
    bot.write({ text: 'say later', ...second });
    await bot.waitForText(/still at work in another thread/);
    // A bare "yes" in the wrong thread is taken for a misplaced answer: it gets a notice and is
    // not queued, or it would later begin a turn of its own.
    bot.write({ text: 'yes', ...second });
    await bot.waitForText(/Please answer it there/);
    assert.deepEqual(bot.findFiles('a.txt'), []);
    bot.write({ text: 'yes', ...first });
    await bot.waitForText(/^later$/);
    // In order: the question in 8, the two notices in 9, the result of the write in 8, and then
    // the queued message's answer in 9.
    assert.deepEqual(
      bot.posts.slice(-5).map(({ thread }) => thread),
      [8, 9, 9, 8, 9],
    );
  });
}

test('a bot says once that its model has been asked in vain for a while', async () => {
  await using bot = await startPairedBot();
  // Only counts above 2 are told. Thus 1, 2 and the second 1 pass in silence, 3 brings the notice,
  // and 4 finds that it was already given in this turn.
  bot.write({ text: 'reconnect 1 ; reconnect 2 ; say short ; reconnect 1 ; reconnect 3 ; reconnect 4 ; say long' });
  await bot.waitForText(/long/);
  assert.equal(bot.posts.filter(({ text }) => text.includes('does not answer')).length, 1);
});

test('"stop" ends what runs in its chat, or has not begun, and nothing else', async () => {
  await using bot = await startPairedBot();
  await bot.pair(43);
  using socket = await bot.getBackend().openSocket();
  // This question stays open until the end of the test, where its answer shows that no "stop" of
  // the other user touched it.
  bot.write({ user: 43, text: 'write b.txt plum' });
  await bot.readMessage(/Write b.txt/);
  bot.write({ text: 'say half ; wait' });
  // Waiting for the streamed word makes sure that the turn has begun and said something. The
  // stopped answer must then hold both "half" and the remark.
  await socket.waitForEvent<{ type: string; data: unknown }>('message.stream', ({ data }) =>
    /half/.test(JSON.stringify(data)),
  );
  bot.write({ text: 'Stop' });
  await bot.waitForText(/^half\n\nThe answer was stopped/);
  bot.write({ text: 'write a.txt pear' });
  await bot.readMessage(/Write a.txt/);
  // Here nothing was said before the question, so the answer consists of the remark alone. Case, a
  // leading slash and a closing "." or "!" make no difference to the command.
  bot.write({ text: '/stop' });
  await bot.readMessage(/^The answer was stopped/);
  // With no message open, "stop" still tries the chat's conversation, as a turn may have been
  // started elsewhere, and reports that nothing runs only when that one is idle too.
  bot.write({ text: 'stop' });
  await bot.waitForText(/Nothing is running/);

  // All come at once when the platform is back.
  bot.sent.length = 0;
  bot.setDown(true);
  await bot.waitForStatus('reconnecting');
  bot.write({ text: 'replace c.txt fig' });
  bot.write({ text: 'replace d.txt fig' });
  // Both messages before it are of the same thread, so both are stopped: one that has a turn is
  // cancelled, one that has not begun is withdrawn. Stopping just the first would let the second
  // begin.
  bot.write({ text: 'stop' });
  bot.setDown(false);
  // Index 1 is undefined until a second match exists, so this waits for two notices. The list was
  // emptied above, which keeps the earlier ones from counting.
  await waitFor('both to be stopped', () => bot.sent.filter((text) => /^The answer was stopped/.test(text))[1]);
  assert.deepEqual(bot.findFiles('[cd].txt'), []);
  bot.write({ user: 43, text: 'yes' });
  await bot.waitForText(/I wrote b.txt/);
});

for (const { plugin_id, group } of [
  { plugin_id: 'telegram', group: 'mentioning' },
  { plugin_id: 'discord', group: 'mentioning the role' },
] as const) {
  test(`${plugin_id}: the text that somebody replies to reaches the assistant`, async () => {
    await using bot = await startBot(plugin_id, PROTOCOLS[plugin_id]);
    await bot.enable();
    await bot.pair();
    // User 99 is not paired, so these words can reach the assistant only through the reply that
    // refers to them.
    const repliesTo = bot.write({ user: 99, text: 'Oslo is down.\nSince noon.', group: 'silent' });
    bot.write({ text: 'context of this', group, repliesTo });
    // The pattern looks for a backslash and an "n", not a line break, since the context comes back
    // in escaped form. Each quoted line has to carry its own "> ".
    await bot.waitForText(/context of this.*> Oslo is down\.\\n> Since noon\./);
  });
}

// Each case puts words where a platform keeps them apart from the plain text. On Telegram the link
// starts at offset 8, just after "context ", and covers the 9 characters of "Read more". On Slack
// the link's words already name its target, so no address follows them, and ">" comes back as
// "&gt;".
for (const { plugin_id, ...written } of [
  {
    plugin_id: 'telegram',
    text: 'context Read more',
    fields: { entities: [{ type: 'text_link', offset: 8, length: 9, url: 'https://news.example/1' }] },
    heard: /Read more \(https:\/\/news\.example\/1\)/,
  },
  {
    plugin_id: 'slack',
    text: 'context of this',
    fields: { attachments: [{ text: 'See <http://oslo.md|oslo.md>.' }] },
    heard: /context of this.*&gt; See oslo\.md\./,
  },
  {
    plugin_id: 'discord',
    text: 'context of this',
    fields: { message_snapshots: [{ message: { content: 'Oslo is down.' } }] },
    heard: /context of this.*> Oslo is down\./,
  },
  {
    plugin_id: 'lark',
    text: '',
    fields: {
      content: JSON.stringify({
        title: 'context of',
        content: [
          [
            { tag: 'a', text: 'Plan', href: 'https://plan.example' },
            { tag: 'text', text: ' by ' },
            { tag: 'at', user_id: '@_user_1' },
          ],
        ],
      }),
      mentions: [{ key: '@_user_1', name: 'Ada', id: { open_id: 'ou_43' } }],
    },
    heard: /context of\\nPlan \(https:\/\/plan\.example\) by @Ada/,
  },
  {
    plugin_id: 'weixin',
    text: '',
    fields: {
      item_list: [
        {
          voice_item: { text: 'context spoken' },
          ref_msg: { message_item: { text_item: { text: 'Oslo is down.' } } },
        },
      ],
    },
    heard: /context spoken.*> Oslo is down\./,
  },
] as const) {
  // The expected pattern is taken out first, so that only the message's own fields are handed to
  // the bot.
  const { heard, ...message } = written;
  test(`${plugin_id}: all words of a message reach the assistant, also linked, passed on and spoken ones`, async () => {
    await using bot = await startBot(plugin_id, PROTOCOLS[plugin_id]);
    await bot.enable();
    await bot.pair();
    bot.write(message);
    await bot.waitForText(heard);
  });
}

for (const { plugin_id, ...forwarded } of [
  { plugin_id: 'discord', text: '', fields: { message_snapshots: [{ message: { content: 'yes' } }] } },
  { plugin_id: 'telegram', text: 'yes', fields: { forward_origin: { type: 'hidden_user', sender_user_name: 'Eve' } } },
] as const) {
  test(`a "yes" that somebody forwards on ${plugin_id} allows nothing`, async () => {
    await using bot = await startBot(plugin_id, PROTOCOLS[plugin_id]);
    await bot.enable();
    await bot.pair();
    bot.write({ text: 'write a.txt pear' });
    await bot.readMessage(/Write a.txt/);
    bot.write(forwarded);
    // The notice proves that the forwarded message was handled. Without this wait the file could
    // be missing merely because nothing had been read yet.
    await bot.waitForText(/^This is no answer/);
    assert.deepEqual(bot.findFiles('a.txt'), []);
  });
}

test('the passage that somebody quotes from an answer on Telegram reaches the assistant', async () => {
  await using bot = await startPairedBot();
  bot.write({ text: 'context of this', repliesTo: bot.posts[0], fields: { quote: { text: 'approved' } } });
  await bot.waitForText(/context of this.*> approved/);
});

test('a question on Telegram is still answered after its group has got another id', async () => {
  const { telegram } = PROTOCOLS;
  let isMoved = false;
  await using bot = await startBot('telegram', {
    ...telegram,
    // Once the group has moved, whatever is sent to the old id is refused, so the final text can
    // arrive only if the bot has switched to the new one.
    answer: (request, stage) =>
      isMoved && request.body.chat_id === '-7'
        ? telegram.refuse('group chat was upgraded to a supergroup chat')
        : telegram.answer(request, stage),
  });
  await bot.enable();
  await bot.pair();
  bot.write({ text: 'write a.txt pear', group: 'mentioning' });
  await bot.readMessage(/Write a.txt/);
  isMoved = true;
  // This message announces the new id and has to come before the "yes". Chats are found by their
  // id, so without it the answer from -100 would belong to a chat that has no question.
  bot.write({ text: '', group: 'silent', fields: { migrate_to_chat_id: -100 } });
  bot.write({ text: 'yes', group: 'mentioning', fields: { chat: { id: -100, type: 'supergroup' } } });
  await bot.waitForText(/I wrote a.txt/);
});

test("an agent's questions are answered in the chat one by one, but never one for a secret", async () => {
  await using bot = await startPairedBot();
  // The rows build on each other and must keep their order: "2" picks Blue, "1, 3" picks S and L,
  // and only then does the result show both answers. The secret is refused in the chat, and after
  // "no" it is empty.
  for (const [text, answer] of [
    ['ask', /Which colour\?\n1. Red \(Warm\)\n2. Blue \(Cool\)/],
    ['2', /Which sizes/],
    ['1, 3', /"colour":"blue","sizes":\["S","L"\]/],
    ['secret', /only be answered in Orvel Rure/],
    ['no', /has 0 characters/],
  ] as const) {
    bot.write({ text });
    await bot.readMessage(answer);
  }
});

test('after a crash in mid-turn each message has one turn and one answer', async () => {
  await using bot = await startPairedBot();
  using socket = await bot.getBackend().openSocket();
  bot.write({ text: 'say half ; wait' });
  bot.write({ text: 'say queued' });
  // The crash has to hit a turn that has already said something, while the second message still
  // waits behind it.
  await socket.waitForEvent<{ type: string }>('message.stream', ({ type }) => type === 'content');
  await bot.crash();
  await bot.waitForText(/^queued$/);

  // The first two entries were sent before this test wrote anything. The interrupted turn is not
  // run again, as it may already have had effects: what it said is sent with a remark, and the
  // queued message follows.
  assert.match(bot.sent.slice(2).join('|'), /^half\n\nThe answer was interrupted[^|]*\|queued$/);
  const [conversation] = await bot.listConversations();
  const { items } = await bot
    .getBackend()
    .call<{ items: { position: string }[] }>('GET', `/api/conversations/${conversation?.id}/messages`);
  // One entry for each of the two messages; a third would mean that one of them was given to the
  // assistant twice.
  assert.equal(items.filter(({ position }) => position === 'right').length, 2);
});

test('a permission is asked in the chat and taken only from the user whose turn it is', async () => {
  await using bot = await startPairedBot();
  await bot.pair(43);
  bot.write({ text: 'write a.txt pear', group: 'mentioning' });
  await bot.readMessage(/asks for permission:\s+Write a.txt/);
  bot.write({ user: 99, text: 'yes', group: 'mentioning' });
  // For user 43, who has no question open, "yes" is an ordinary message and gets a turn of its
  // own. Its echo below shows that it was not taken as permission for a.txt.
  bot.write({ user: 43, text: 'yes', group: 'mentioning' });
  await bot.waitForText(/You said: yes/);
  assert.deepEqual(bot.findFiles('a.txt'), []);
  bot.write({ text: 'Yes', group: 'mentioning' });
  await bot.waitForText(/I wrote a.txt/);

  bot.write({ text: 'write b.txt plum' });
  await bot.readMessage(/Write b.txt/);
  // An answer has to be a plain yes or no. Anything more is not passed on, and the question is put
  // again, so the "no" below still finds it open.
  bot.write({ text: 'No, rather c.txt' });
  await bot.waitForText(/was not passed on.*Write b.txt/s);
  bot.write({ text: 'no' });
  await bot.waitForText(/I left b.txt alone/);
});

test('who asked in a chat gets what came of it after a window had refused a step and said what to do instead', async () => {
  await using bot = await startPairedBot();
  bot.write({ text: 'say First ; write a.txt pear' });
  await bot.readMessage(/Write a.txt/);
  const [conversation] = await bot.listConversations();
  const path = `/api/conversations/${conversation?.id}/confirmations`;
  const [request] = await bot.getBackend().call<Confirmation[]>('GET', path);
  // The reason serves as the next instruction: the refused turn is followed by a corrected one,
  // which asks about b.txt in the same chat.
  const data = { value: 'cancel', reason: 'write b.txt plum' };
  await bot.getBackend().call('POST', `${path}/${request?.id}/confirm`, { data });
  await bot.readMessage(/Write b.txt/);
  bot.write({ text: 'yes' });
  // "First" was said in the turn that was refused. It is saved when the corrected turn takes over
  // and then put before that turn's answer.
  assert.match(await bot.waitForText(/I wrote b.txt/), /^First/);
  assert.equal(
    bot.posts.some(({ text }) => text.includes('was stopped')),
    false,
  );
});

test("who writes while a window's request waits for its answer is told so, once, and answered after it", async () => {
  await using bot = await startPairedBot();
  // Writing once from the chat creates the conversation, which the calls below need in order to
  // begin a turn in it from outside.
  bot.write({ text: 'say hello' });
  await bot.waitForText(/^hello$/);
  const [conversation] = await bot.listConversations();
  const call = <Answer>(method: string, path: string, body?: object) =>
    bot.getBackend().call<Answer>(method, `/api/conversations/${conversation?.id}/${path}`, body);
  await call('POST', 'messages', { content: 'write a.txt pear ; write b.txt plum' });
  bot.write({ text: 'say later' });
  await bot.waitForText(/waits for an answer in Orvel Rure/);
  for (const name of ['a.txt', 'b.txt']) {
    // The request for b.txt appears only after the one for a.txt is confirmed, hence the wait in
    // each round. The chat's message goes on waiting through both, yet the notice is counted once
    // at the end.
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
  // Without a former id the first request found will do. With one, the wait lasts until a
  // different request has taken its place.
  const waitForRequest = (former?: string) =>
    waitFor('a request', async () =>
      (await bot.getBackend().call<Confirmation[]>('GET', requests)).find(({ id }) => id !== former),
    );
  const { id, call_id } = await waitForRequest();
  await bot.getBackend().call('POST', `${requests}/${call_id}/confirm`, { msg_id: 'any', data: 'proceed_once' });
  await waitForRequest(id);
  // By now b.txt is being asked about, but that question could not reach the chat. This "yes" can
  // only have been meant for a.txt, so it must not count for b.txt.
  bot.write({ text: 'yes' });
  bot.setDown(false);
  await bot.readMessage(/came before this could be read.*Write b.txt/s);
  assert.deepEqual(bot.findFiles('b.txt'), []);
  // The question has now been shown in the chat, so the same word counts as an answer to it.
  bot.write({ text: 'yes' });
  await bot.waitForText(/I wrote b.txt/);
});
