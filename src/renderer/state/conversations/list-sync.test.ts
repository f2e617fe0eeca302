import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTask } from 'node:timers/promises';
import { answerRequests, pretendPageWithSockets, silenceConsole } from '../../../../test/support/page-globals.ts';
import { conversationList, refreshConversationList } from './conversation-list.ts';
import { conversationMarks, setActiveConversation } from './conversation-marks.ts';
import { startConversationListSync } from './list-sync.ts';

silenceConsole();

const ITEMS = [
  { id: 'own', modified_at: 1, extra: {} },
  { id: 'member', modified_at: 1, extra: { teamId: 't' } },
  { id: 'probe', modified_at: 1, extra: { is_health_check: true } },
];

type Event = [name: string, fields: object];
const frame = (type: string, turn_id = 'a', data: unknown = {}): Event => ['message.stream', { type, turn_id, data }];
const completed = (state: string): Event => ['turn.completed', { turn_id: 'a', state }];
const removed = (id: string): Event => ['confirmation.remove', { id }];
const permission = (call_id: string) => frame('permission', 'a', { call_id });

const CASES: [id: string, events: Event[], expected: string][] = [
  ['text marks it generating', [frame('content')], 'generating'],
  ['an unseen end leaves it unread', [frame('start'), frame('finish')], 'completionUnread'],
  ['active', [frame('start'), frame('finish'), completed('ai_waiting_input')], ''],
  ['an error tip ends the turn', [permission('x'), frame('tips', 'a', { type: 'error' })], 'completionUnread'],
  ['a late frame is no new turn', [completed('unknown'), frame('content')], ''],
  ['a frame of another turn is', [completed('unknown'), frame('content', 'b')], 'generating'],
  ['a question only waits', [frame('ask', 'a', { request_id: 'x' })], 'waitingConfirmation'],
  ['one of two requests answered', [permission('x'), permission('y'), removed('x')], 'generating waitingConfirmation'],
  ['its only request answered', [permission('x'), removed('x')], 'generating'],
  [
    'deleting clears all',
    [completed('error'), frame('start'), ['conversation.listChanged', { action: 'deleted' }]],
    '',
  ],
];

function describeMarks(id: string): string {
  const held = Object.entries(conversationMarks.get()).filter(([, ids]) => ids.has(id));
  return held.map(([kind]) => kind.replace('ConversationIds', '')).join(' ');
}

test('the list and its marks follow the backend', async (t) => {
  const { latest, measureReconnectMs } = pretendPageWithSockets(t);
  const runtime = { is_processing: false, pending_confirmations: 0 };
  const active = [
    { conversation_id: 'unheard', runtime: { turn_id: 'a', pending_confirmations: 1 } },
    { conversation_id: 'an unseen end leaves it unread', runtime: { turn_id: 'a', pending_confirmations: 1 } },
  ];
  let status = 200;
  const requests = answerRequests(t, ({ path }) =>
    Response.json(path.includes('?') ? { items: ITEMS } : path.endsWith('/active') ? active : { runtime }, { status }),
  );
  const receive = (conversation_id: string, [name, fields]: Event) =>
    latest().receive({ name, data: { conversation_id, ...fields } });
  const stop = startConversationListSync();
  latest().accept();
  setActiveConversation('active');

  await t.test('events set and clear the marks', () => {
    for (const [id, events, expected] of CASES) {
      for (const event of events) receive(id, event);
      assert.equal(describeMarks(id), expected, id);
    }
  });

  const shown = () => conversationList.get().conversations.map(({ id }) => id);
  const countLists = () => requests.filter(({ path }) => path.includes('?')).length;
  const tell = (id: string, conversation: object | null) =>
    receive(id, ['conversation.listChanged', { action: 'updated', conversation }]);
  const record = (id: string, modified_at: number, extra = {}) => ({ id, modified_at, extra });

  await t.test('a burst of frames asks for the list twice, and only own conversations are shown', async () => {
    await refreshConversationList();
    assert.deepEqual([shown(), countLists()], [['own'], 2]);
  });

  await t.test('a message changes its own entry, and no window reads the list for it', () => {
    tell('new', record('new', 5));
    tell('own', record('own', 6));
    tell('member', record('member', 7, { team_id: 't' }));
    assert.deepEqual([shown(), countLists()], [['own', 'new'], 2]);
    tell('new', null);
    assert.deepEqual([shown(), countLists()], [['own'], 2]);
  });

  await t.test('what is told while the list is on its way is newer than the answer', async () => {
    const refreshed = refreshConversationList();
    tell('new', record('new', 8));
    await refreshed;
    assert.deepEqual(shown(), ['new', 'own']);
  });

  await t.test('a failed request keeps the list, and only a refused one empties it', async () => {
    status = 500;
    await refreshConversationList();
    assert.deepEqual(shown(), ['new', 'own']);
    status = 401;
    await refreshConversationList();
    assert.deepEqual(shown(), []);
    status = 200;
    await refreshConversationList();
  });

  await t.test('a turn that waited before the window came is marked, unless its end has been heard', () => {
    assert.deepEqual(
      active.map(({ conversation_id }) => describeMarks(conversation_id)),
      ['generating waitingConfirmation', 'completionUnread'],
    );
  });

  async function waitForEnd(id: string): Promise<void> {
    for (let tries = 0; tries < 1000 && describeMarks(id) !== 'completionUnread'; tries += 1) await nextTask();
    assert.equal(describeMarks(id), 'completionUnread');
  }

  await t.test('a turn that ended while the socket was lost stops spinning', async () => {
    receive('own', permission('x'));
    measureReconnectMs();
    latest().accept();
    await waitForEnd('own');
  });

  await t.test('so does one that ended while nobody was signed in', async () => {
    receive('own', frame('content', 'b'));
    assert.equal(describeMarks('own'), 'generating completionUnread');
    stop();
    t.after(startConversationListSync());
    await waitForEnd('own');
  });
});
