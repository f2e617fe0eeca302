/*
 * Checks how the message store joins streamed messages into rows and when it tells its
 * subscribers. Each test opens a store whose frame scheduler is a plain array, so queued work runs
 * only when the test asks for it. Most tests compare the final rows; the last two look at what
 * happens between a message's arrival and its frame.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { piece, question, reply, row, textsOf, toolCall } from '../../../../test/support/chat-rows.ts';
import type { ChatMessage, ThinkingContent } from '../../../common/records/message.ts';
import type { ToolGroupItem } from '../../../common/records/tool-call.ts';
import { createMessageStore } from './message-store.ts';

/**
 * `stream` queues all its messages before it runs a frame, so they land together as they would
 * within one real frame. Called without messages, it only runs what is already waiting.
 */
function openStore(rows: ChatMessage[] = []) {
  const frames: (() => void)[] = [];
  const store = createMessageStore(rows, (run) => frames.push(run));
  function stream(...messages: ChatMessage[]) {
    for (const message of messages) store.addOrUpdateMessage(message);
    // `splice(0)` empties the queue first, so a callback scheduled during the run waits for the
    // next `stream`.
    for (const run of frames.splice(0)) run();
    return store.snapshot();
  }
  return { store, stream };
}

const merge = (...messages: ChatMessage[]) => openStore().stream(...messages);
/**
 * All share the id `t`, so they count as pieces of one thinking row.
 */
const thinking = (content: ThinkingContent) => row('t', 'thinking', content);
const tip = (id: string, content: string, supersedes_key?: string) =>
  row(id, 'tips', { content, type: 'info', supersedes_key });

/**
 * Name, messages in order of arrival, and the expected text of each row; a tool call shows as its
 * type. The number in `piece` is the offset of its text: after 'abc' at 0, 'b' at 1 adds nothing
 * and 'cd' at 2 adds only 'd'. A piece at 5 behind a single character leaves a gap and is not
 * shown.
 */
const CASES: [string, ChatMessage[], string[]][] = [
  ['pieces of one message join', [reply('m', 'a'), reply('m', 'b')], ['ab']],
  ['a replacing piece stands alone', [reply('m', 'a'), row('m', 'text', { content: 'b', replace: true })], ['b']],
  [
    'text after a tool call starts a row',
    [reply('m', 'a'), toolCall('x'), reply('m', 'b'), reply('m', 'c')],
    ['a', 'tool_call', 'bc'],
  ],
  [
    'a placed piece finds its row behind a later one',
    [piece('m', 0, 'a'), tip('x', '!'), piece('m', 1, 'b')],
    ['ab', '!'],
  ],
  ['a repeated piece is not shown twice', [piece('m', 0, 'abc'), piece('m', 1, 'b'), piece('m', 2, 'cd')], ['abcd']],
  ['text behind a hole is held back', [piece('m', 0, 'a'), piece('m', 5, 'f')], ['a']],
  ['a user message announced twice is one row', [question('q'), question('q')], ['q']],
  [
    'an error with the id of the reply leaves the reply',
    [reply('m'), tip('m', 'No'), tip('m', 'Never')],
    ['m', 'Never'],
  ],
  ['a superseding tip keeps the place', [tip('a', '1', 'k'), reply('m'), tip('b', '2', 'k')], ['2', 'm']],
];
for (const [name, messages, expected] of CASES) {
  test(name, () => assert.deepEqual(textsOf(merge(...messages)), expected));
}

test('"done" settles the thinking row wherever it stands, and keeps its text', () => {
  const rows = merge(
    thinking({ content: 'a', subject: 'Plan' }),
    thinking({ content: 'b' }),
    toolCall('x'),
    thinking({ content: '', status: 'done', duration: 7 }),
  );
  // The tool call is the second row: the closing message went back to the first instead of
  // starting a third.
  assert.equal(rows.length, 2);
  // The empty text of the last message does not wipe 'ab', and the subject from the first one
  // survives.
  assert.deepEqual(rows[0]?.content, { content: 'ab', subject: 'Plan', status: 'done', duration: 7 });
});

test('updates are laid over the call that they name', () => {
  const rows = merge(
    row('a', 'acp_tool_call', { update: { tool_call_id: '1', title: 'Read', status: 'pending' } }),
    row('b', 'acp_tool_call', { update: { tool_call_id: '2' } }),
    row('c', 'acp_tool_call', { update: { tool_call_id: '1', status: 'completed' } }),
  );
  assert.equal(rows.length, 2);
  // The third message carries no title, so this one can only come from the first.
  assert.partialDeepStrictEqual(rows[0], { id: 'a', content: { update: { title: 'Read', status: 'completed' } } });
});

test('a tool group changes the groups that hold its items, and adds only the new ones', () => {
  const item = (call_id: string, status: ToolGroupItem['status']) => ({ call_id, name: 'Read', status });
  const rows = merge(
    row('a', 'tool_group', [item('1', 'Executing')]),
    row('b', 'tool_group', [item('1', 'Success'), item('2', 'Pending')]),
    row('c', 'tool_group', []),
  );
  // Item 1 is updated in the row that already holds it, so the second group keeps just item 2. The
  // empty group adds no row.
  assert.deepEqual(
    rows.map(({ content }) => content),
    [[item('1', 'Success')], [item('2', 'Pending')]],
  );
});

test('a tool call without an id is dropped', (t) => {
  // Keeps the expected warning out of the test output; the mock ends with the test.
  t.mock.method(console, 'warn', () => {});
  assert.deepEqual(merge(toolCall('')), []);
});

test('the rows of one frame cost one notice, and a growing reply changes neither history nor tail', () => {
  const { store, stream } = openStore([question('q'), reply('m', '')]);
  const before = store.get();
  let notices = 0;
  store.subscribe(() => notices++);
  assert.deepEqual(textsOf(stream(reply('m', 'a'), reply('m', 'b'))), ['q', 'ab']);
  assert.equal(notices, 1);
  // Strict `equal` compares identity here: views that read these two need not render again while
  // the reply grows. The grown text shows in the snapshot.
  assert.equal(store.get().history, before.history);
  assert.equal(store.get().tail, before.tail);
  // A new row closes the growing one, which moves into the history with its full text.
  stream(reply('next'));
  assert.deepEqual([textsOf(store.get().history), store.get().tail?.id], [['q', 'ab'], 'next']);
});

test('a request that is withdrawn before the next frame leaves no card', () => {
  const { store, stream } = openStore();
  store.addOrUpdateMessage(row('p', 'permission', { call_id: '1', options: [] }));
  // Runs while the card still waits for its frame, so the update has to reach queued messages as
  // well.
  store.update((rows) => rows.filter(({ type }) => type !== 'permission'));
  assert.deepEqual(stream(), []);
});
