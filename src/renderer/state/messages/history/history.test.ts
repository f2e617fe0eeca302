/*
 * Tests the store, the loader and the event handling together, against a backend that is an array
 * in memory. `open` wires them up as a chat would, and the tests then stream rows, emit events or
 * change the stored rows. Since the backend answers at once, waiting for one `setImmediate` lets
 * the started loads run to their end. The last tests call the merge of loaded and live rows
 * directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as loadsToEnd } from 'node:timers/promises';
import { piece, question, reply, row, textsOf, toolCall } from '../../../../../test/support/chat-rows.ts';
import { createEmitter } from '../../../../../test/support/emitter.ts';
import { fromApiTurnCompleted } from '../../../../common/api/turn-completed.ts';
import type { ChatMessage, MessagePage } from '../../../../common/records/message.ts';
import type { AcpToolCallUpdate } from '../../../../common/records/tool-call.ts';
import type { MessagePageOptions } from '../message-pages.ts';
import { createMessageStore } from '../message-store.ts';
import { followHistory, type HistoryEvents } from './follow.ts';
import { createHistoryLoader } from './loader.ts';
import { mergeLoadedMessages } from './reconcile.ts';

/**
 * `to` is exclusive: `numbered(0, 3)` gives `r0`, `r1` and `r2`, created at 0, 1 and 2.
 */
const numbered = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, at) => reply(`r${from + at}`, undefined, { created_at: from + at }));

/**
 * Cursors are plain indexes here. Of 400 rows the newest page is 350 to 399, with `350` as its
 * oldest cursor; asking before that gives 300 to 349.
 */
function pageOf(
  stored: ChatMessage[],
  { limit = 50, before, after, anchorMessageId }: MessagePageOptions,
): MessagePage {
  let start = Number(before ?? stored.length) - limit;
  if (after) start = Number(after) + 1;
  // The anchor stands in the middle: row 100 with a limit of 50 gives the rows from 75 to 124.
  if (anchorMessageId) start = stored.findIndex(({ id }) => id === anchorMessageId) - limit / 2;
  const [from, to] = [Math.max(start, 0), Math.min(start + limit, stored.length)];
  return {
    items: stored.slice(from, to),
    oldest_cursor: `${from}`,
    newest_cursor: `${to - 1}`,
    has_more_before: from > 0,
    has_more_after: to < stored.length,
  };
}

/** A conversation that has just been opened: its first page has not been read yet. */
function open(stored: ChatMessage[], { isDown = false } = {}) {
  // Stays changeable, so a test can add stored rows or bring the backend up again after opening;
  // each request reads the current values.
  const backend = { stored, requests: 0, isDown };
  const store = createMessageStore([], () => {});
  const loader = createHistoryLoader('c', store, async (_id, options) => {
    backend.requests += 1;
    if (backend.isDown) throw new Error('Down');
    return pageOf(backend.stored, options);
  });
  const events: HistoryEvents = {
    conversation: {
      userCreated: createEmitter(),
      statusChanged: createEmitter(),
      responseStream: createEmitter(),
      turnCompleted: createEmitter(),
    },
    realtime: { reconnected: createEmitter() },
  };
  // This already asks for the first page, so `requests` is 1 before a test does anything.
  followHistory('c', store, loader, events);
  function stream(...messages: ChatMessage[]): void {
    for (const message of messages) store.addOrUpdateMessage(message);
    store.update((rows) => rows);
  }
  return {
    backend,
    loader,
    stream,
    ...events.conversation,
    ...events.realtime,
    rows: store.snapshot,
    texts: () => textsOf(store.snapshot()),
  };
}

test('a reply that streams while its conversation opens is one row, the last, without hole or repeat', async () => {
  const chat = open([question('q', { created_at: 1 }), reply('m', 'abcd', { created_at: 2 })]);
  // The first piece repeats the stored `d` and the second adds `e`. The page arrives after both,
  // and must neither double the `d` nor drop the `e`.
  chat.stream(piece('m', 3, 'd', { created_at: 9 }), piece('m', 4, 'e'));
  await loadsToEnd();
  chat.stream(piece('m', 5, 'f'));
  assert.deepEqual(chat.texts(), ['q', 'abcdef']);
});

test('a hole in the stream is filled from the backend, which is asked once', async () => {
  const chat = open([reply('m', 'a')]);
  await loadsToEnd();
  chat.backend.stored = [reply('m', 'abcd')];
  // The row holds `a`, and the pieces start at offset 3, so `b` and `c` are absent. All three
  // pieces belong to the same hole, which makes one request besides the first load.
  for (const [at, text] of [...'def'].entries()) chat.stream(piece('m', 3 + at, text));
  await loadsToEnd();
  assert.deepEqual([chat.texts(), chat.backend.requests], [['abcdef'], 2]);
});

test('after a lost connection all missed rows come, and paging goes on where it was', async () => {
  const chat = open(numbered(0, 400));
  await loadsToEnd();
  await chat.loader.loadPrevious();
  // The 60 new rows are more than one page holds: the newest 50 start at 410, and 400 to 409 would
  // be left out if the loader stopped there.
  chat.backend.stored = numbered(0, 460);
  chat.reconnected.emit({ timestamp: 0 });
  await loadsToEnd();
  const { oldestCursor } = chat.loader.paging.get();
  assert.deepEqual(chat.texts(), textsOf(numbered(Number(oldestCursor), 460)));
  // The first page began at 350 and the previous one at 300; catching up at the newer end must not
  // move that place forward.
  assert.ok(Number(oldestCursor) <= 300);
  chat.reconnected.emit({ timestamp: 0 });
  await loadsToEnd();
  assert.equal(chat.loader.paging.get().oldestCursor, oldestCursor);
});

test('a jump far back loads every row between, even past a restored plan', async () => {
  const stored: ChatMessage[] = numbered(0, 600);
  const plan = row('plan', 'plan', { entries: [] }, { created_at: 110 });
  stored[110] = plan;
  const chat = open(stored);
  // The live plan is also a stored row, at index 110. Meeting it on the way must not pass for
  // having reached the rows already loaded, or those between it and 550 would stay away.
  chat.stream(plan);
  assert.equal((await chat.loader.loadAround('r100'))?.id, 'r100');
  // The page around `r100` starts at 75, and everything from there to the end has to be present.
  assert.deepEqual(chat.texts(), textsOf(stored.slice(75)));
  // Two calls at the same time load one page: the list then starts at 25, not at 0.
  await Promise.all([chat.loader.loadPrevious(), chat.loader.loadPrevious()]);
  assert.deepEqual(chat.texts(), textsOf(stored.slice(25)));
});

test('a turn is read again at its end unless all its frames came and its messages are settled', async () => {
  const chat = open([]);
  const envelope = { conversation_id: 'c', msg_id: 'q' };
  async function countLoadsAtEnd(): Promise<number> {
    // Lets loads from earlier steps finish first, so that only those caused by the end of the turn
    // are counted.
    await loadsToEnd();
    const before = chat.backend.requests;
    chat.turnCompleted.emit(fromApiTurnCompleted({ session_id: 'c', turn_id: 't' }));
    await loadsToEnd();
    return chat.backend.requests - before;
  }
  // No start frame has been seen for this turn.
  assert.equal(await countLoadsAtEnd(), 1);
  chat.responseStream.emit({ ...envelope, turn_id: 't', type: 'start', data: null });
  chat.userCreated.emit({ ...envelope, position: 'right', status: 'pending', created_at: 1, content: 'Hi' });
  // The start is known now, but the question is still pending.
  assert.equal(await countLoadsAtEnd(), 1);
  chat.statusChanged.emit({ ...envelope, status: 'finish' });
  // Comes too late to count, as the question is finished already; the turn therefore needs no
  // load.
  chat.statusChanged.emit({ ...envelope, status: 'rezu' });
  assert.equal(await countLoadsAtEnd(), 0);
  chat.reconnected.emit({ timestamp: 0 });
  // The load from the reconnect itself is over before counting starts. This one comes from the
  // turn, which is no longer known from its start.
  assert.equal(await countLoadsAtEnd(), 1);
});

test('a failed first load keeps the streamed rows, and can be tried again', async (t) => {
  t.mock.method(console, 'error', () => {});
  const chat = open([question('q')], { isDown: true });
  // Not in the stored rows, so it can only survive if neither the failure nor the later load
  // clears the store.
  chat.stream(reply('m', 'a', { created_at: 1 }));
  await loadsToEnd();
  assert.partialDeepStrictEqual(chat.loader.paging.get(), { isLoading: false, loadError: new Error('Down') });
  chat.backend.isDown = false;
  await chat.loader.loadLatest();
  assert.deepEqual([chat.texts(), chat.loader.paging.get().loadError], [['q', 'a'], undefined]);
});

const call = (update: Partial<AcpToolCallUpdate>) =>
  row('x', 'acp_tool_call', { update: { tool_call_id: 'x', ...update } });
const asked = (status: ChatMessage['status']) => question('q', { status });

/**
 * Each entry merges one stored row into one live row of the same id. Neither side wins outright:
 * the expected row may take its title from one and its status from the other.
 */
const VERSIONS: [name: string, live: ChatMessage, loaded: ChatMessage, expected: ChatMessage][] = [
  ['a settled status wins', asked('rezu'), asked('finish'), asked('finish')],
  ['a live error stays', asked('error'), asked('finish'), asked('error')],
  [
    'a missed end of a call is made up for',
    call({ title: 'a', status: 'pending' }),
    call({ title: 'a', status: 'failed' }),
    call({ title: 'a', status: 'failed' }),
  ],
  [
    'a missed start of a call is made up for',
    call({ status: 'completed' }),
    call({ title: 'a', status: 'pending' }),
    call({ title: 'a', status: 'completed' }),
  ],
];
for (const [name, live, loaded, expected] of VERSIONS) {
  test(`between a live row and its stored copy, ${name}`, () => {
    assert.deepEqual(mergeLoadedMessages('c', [loaded], [live]), [expected]);
  });
}

test('rows of one millisecond keep their stored order, and foreign and superseded rows stay out', () => {
  // All tips share one key, so a later one supersedes an earlier one.
  const tip = (id: string) => row(id, 'tips', { content: id, type: 'info', supersedes_key: 'k' });
  const page = [
    question('q'),
    tip('1'),
    toolCall('x'),
    tip('2'),
    reply('other', '', { conversation_id: 'd' }),
    reply('m'),
  ];
  // `2` takes the place of `1`, ahead of the tool call, though it was stored behind it. The row
  // from conversation `d` is dropped, `m` appears once though both sides have it, and `n`, known
  // only live, goes last.
  assert.deepEqual(textsOf(mergeLoadedMessages('c', page, [reply('m'), reply('n')])), [
    'q',
    '2',
    'tool_call',
    'm',
    'n',
  ]);
});
