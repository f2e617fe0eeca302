import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentStatusContent, ChatMessage } from '../../../../common/records/message.ts';
import type { StreamFrameBody } from '../../../../common/records/stream.ts';
import { createMessageStore, type Rows } from '../../../state/messages/message-store.ts';
import { createRowWriter, removeThinkBlocks } from './frame-rows.ts';

type Step = [msg_id: string, body: StreamFrameBody];

const think: Step = ['t', { type: 'thinking', data: { content: 'Hm' } }];
const done = (msgId: string): Step => [msgId, { type: 'thinking', data: { content: '', status: 'done', duration: 7 } }];
const finish: Step = ['r', { type: 'finish', data: null }];
const say = (content: string): Step => ['r', { type: 'content', data: { content } }];
const usage: Step = ['u', { type: 'acp_context_usage', data: { used: 1, size: 2 } }];
const errorTip: Step = ['e', { type: 'tips', data: { type: 'error', content: 'No' } }];

/** One frame a second. */
function play(steps: Step[], loaded: Rows = []): Rows {
  const store = createMessageStore(loaded, () => {});
  const writeRow = createRowWriter(store);
  for (const [index, [msg_id, body]] of steps.entries()) {
    writeRow({ ...body, conversation_id: 'c', msg_id, created_at: index * 1000 });
  }
  store.update((rows) => rows);
  return store.snapshot();
}

const THINKING: { name: string; steps: Step[]; loaded?: Rows; durations: (number | 'open')[] }[] = [
  { name: 'the end of the turn closes the thinking', steps: [think, think, usage, finish], durations: [3000] },
  { name: 'the first text closes it, once', steps: [think, say('A'), finish], durations: [1000] },
  { name: "the agent's own duration wins", steps: [think, done('t'), finish], durations: [7] },
  { name: 'the end of an unknown thinking adds nothing', steps: [think, done('other')], durations: ['open'] },
  { name: 'an error tip leaves it as it is', steps: [think, errorTip, finish], durations: ['open'] },
  {
    name: 'a thinking that came with the history is closed too',
    loaded: play([think]),
    steps: [done('t')],
    durations: [7],
  },
];

for (const { name, steps, loaded, durations } of THINKING) {
  test(name, () => {
    const rows = play(steps, loaded).filter((row) => row.type === 'thinking');
    assert.deepEqual(
      rows.map(({ content }) => (content.status === 'done' ? content.duration : 'open')),
      durations,
    );
  });
}

test("a teammate's row is taken only by the conversation that it names", () => {
  const rowOf = (conversation_id: string): Step => {
    const content = { content: `for ${conversation_id}` };
    const data: ChatMessage = { id: conversation_id, conversation_id, type: 'text', created_at: 1, content };
    return ['m', { type: 'teammate_message', data }];
  };
  assert.deepEqual(textsOf(play([rowOf('c'), rowOf('other')])), ['for c']);
});

test('a failed start is told once, and a later start takes the place of an earlier one', () => {
  const status = (msgId: string, value: AgentStatusContent['status']): Step => [
    msgId,
    { type: 'agent_status', data: { status: value, backend: 'x' } },
  ];
  const kindsOf = (rows: Rows) => rows.map(({ type, msg_id }) => `${type} ${msg_id}`);
  const failure: Step = ['e', { type: 'error', data: 'Sign in' }];
  const failed = play([status('1', 'connecting'), status('1', 'error'), say('A'), status('2', 'error')]);
  assert.deepEqual(kindsOf(failed), ['text r', 'agent_status 2']);
  assert.deepEqual(kindsOf(play([failure], failed)), ['text r', 'tips e']);
});

test('think blocks leave a finished reply, unless other rows have split it', () => {
  const tool: Step = ['g', { type: 'tool_group', data: [{ call_id: '1', name: 'Shell', status: 'Success' }] }];
  const cases: [steps: Step[], texts: string[]][] = [
    [[say('<THINK>a\nb</thinking>'), say('\nYes.')], ['Yes.']],
    [[say('<think>only</think>')], ['']],
    [[say('    indented code\n')], ['    indented code\n']],
    [
      [say('<think>a</think>First.'), tool, say('Second.')],
      ['<think>a</think>First.', 'Second.'],
    ],
  ];
  for (const [steps, texts] of cases) assert.deepEqual(textsOf(removeThinkBlocks(play(steps), 'r')), texts);
});

function textsOf(rows: Rows): string[] {
  return rows.filter((row) => row.type === 'text').map(({ content }) => content.content);
}
