import assert from 'node:assert/strict';
import { test } from 'node:test';
import { question, reply, row, toolCall } from '../../../../../test/support/chat-rows.ts';
import type { ChatMessage, MessageEnvelope } from '../../../../common/records/message.ts';
import type { ToolGroupItem } from '../../../../common/records/tool-call.ts';
import { type DisplayItem, displayItemKey, displayItemSourceIds } from '../../../state/messages/display-item.ts';
import { deriveDisplayFlags } from './flags.ts';
import { buildDisplayItems } from './items.ts';

const sketch = (item: DisplayItem) =>
  item.type.endsWith('_summary') ? `${item.type.slice(0, 4)}(${displayItemSourceIds(item).join(' ')})` : item.id;

const write: ToolGroupItem = {
  call_id: '1',
  name: 'WriteFile',
  status: 'Success',
  result_display: { file_name: 'a', file_diff: '+a' },
};
const read: ToolGroupItem = { call_id: '2', name: 'Read', status: 'Success' };
const mail = (id: string, fields: Partial<MessageEnvelope> = {}) =>
  row(id, 'text', { content: id, teammateMessage: true, senderName: 'Ann' }, fields);
const compaction = (id: string) => row(id, 'tips', { type: 'info', content: 'Microcompact: cleared 3 tool results' });
const edit = (id: string, truncated: boolean, status?: 'pending') =>
  row(id, 'acp_tool_call', {
    update: { tool_call_id: id, status, content: [{ type: 'diff', path: 'a', new_text: '' }] },
    _compact: { truncated },
  });

const CASES: [string, ChatMessage[], string][] = [
  [
    'texts between tool calls fold, the answer does not',
    [reply('a'), toolCall('x'), reply('b'), toolCall('y'), reply('c')],
    'tool(a x b y) c',
  ],
  [
    'the last words of a turn stay, whatever the agent does after them',
    [reply('a'), toolCall('x'), question('q'), reply('b'), toolCall('y'), reply('c'), toolCall('z')],
    'a tool(x) q tool(b y) c tool(z)',
  ],
  [
    'turns that no question parts keep their last words too',
    [
      reply('a', 'A', { backend_turn_id: '1' }),
      toolCall('x'),
      reply('b', 'B', { backend_turn_id: '2' }),
      toolCall('y'),
    ],
    'a tool(x) b tool(y)',
  ],
  [
    'so do those that were streamed, beside a later turn that only says a word',
    [
      question('q'),
      toolCall('x', { streamedTurnId: '1' }),
      reply('a', 'A', { streamedTurnId: '1' }),
      toolCall('y', { streamedTurnId: '2' }),
      reply('b', 'B', { streamedTurnId: '2' }),
    ],
    'q tool(x) a tool(y) b',
  ],
  [
    'a text that is too long for a remark stays between the tool calls',
    [toolCall('x'), reply('a', 'word '.repeat(100)), toolCall('y'), reply('b')],
    'tool(x) a tool(y) b',
  ],
  [
    'a new turn starts a new group',
    [toolCall('x', { backend_turn_id: '1' }), toolCall('y', { backend_turn_id: '2' })],
    'tool(x) tool(y)',
  ],
  [
    'a request splits a group',
    [toolCall('x'), row('p', 'permission', { call_id: '1', options: [] }), toolCall('y')],
    'tool(x) p tool(y)',
  ],
  [
    'plans and hidden rows split nothing',
    [toolCall('x'), row('p', 'plan', { entries: [] }), question('q', { hidden: true }), toolCall('y')],
    'tool(x y)',
  ],
  [
    'only groups that just write files are file summaries',
    [row('a', 'tool_group', [write]), row('b', 'tool_group', [write]), row('c', 'tool_group', [write, read])],
    'file(a b) tool(c)',
  ],
  ['a whole diff is a card, a shortened one a step', [edit('a', false), edit('b', true)], 'a tool(b)'],
  ['an edit that waits for approval is no change yet', [edit('a', false, 'pending')], 'tool(a)'],
  [
    'a compaction tip folds only next to the tools',
    [toolCall('x'), compaction('t'), reply('a'), compaction('u')],
    'tool(x t) a u',
  ],
  ['a teammate does not fold', [mail('a'), toolCall('x')], 'a tool(x)'],
];
for (const [name, rows, expected] of CASES) {
  test(name, () => assert.equal(buildDisplayItems(rows, [], []).map(sketch).join(' '), expected));
}

test('in a running turn a remark folds with the next tool call', () => {
  const items = buildDisplayItems([question('q'), toolCall('x'), reply('a'), toolCall('y')], [], [], true);
  assert.equal(items.map(sketch).join(' '), 'q tool(x a y)');
  const [first, second] = [{ streamedTurnId: '1' }, { streamedTurnId: '2' }];
  const rows = [toolCall('x', first), reply('a', 'A', first), toolCall('y', first), toolCall('z', second)];
  assert.equal(buildDisplayItems(rows, [], [], true).map(sketch).join(' '), 'tool(x) a tool(y) tool(z)');
});

test('flags tell the finished turn from the running one', () => {
  const rows = [
    question('q1', { isTurnless: true }),
    toolCall('x', { isTurnless: true }),
    reply('a', 'A', { backend_turn_id: '1' }),
    reply('b', 'B'),
    question('q2'),
    toolCall('y'),
  ];
  function flagged(flag: 'running' | 'hasForkAnchor' | 'isLastMessage' | 'turnTexts', all = rows, isProcessing = true) {
    const items = buildDisplayItems(all, [], []);
    const flagsOf = deriveDisplayFlags({ items, rows: all, isProcessing });
    return items.filter((item) => flagsOf(item)[flag]).map(displayItemKey);
  }
  assert.deepEqual(flagged('running'), ['y']);
  assert.deepEqual(flagged('running', rows.slice(0, -1)), []);
  assert.deepEqual(flagged('running', [...rows, mail('m')]), []);
  assert.deepEqual(flagged('hasForkAnchor', [...rows, mail('m')]), ['a', 'b', 'q2']);
  assert.deepEqual(flagged('hasForkAnchor', [question('streamed'), reply('too')]), ['streamed', 'too']);
  assert.deepEqual(flagged('turnTexts', [...rows, reply('c')]), ['b']);
  assert.deepEqual(flagged('turnTexts', [...rows, reply('c')], false), ['b', 'c']);
  assert.deepEqual(flagged('isLastMessage', rows, false), ['q2']);
});

test('each turn is copied by itself, and without the teammate’s mail that began it', () => {
  const [first, second] = [{ backend_turn_id: '1' }, { backend_turn_id: '2' }];
  const rows = [
    question('q'),
    toolCall('x', first),
    reply('a', 'I ask Ann.', first),
    mail('mail', second),
    reply('b', 'Let me see.', second),
    reply('c', 'It is 42.', second),
    reply('unasked', 'The tests have failed.', { backend_turn_id: '3' }),
  ];
  function findCopied(all: ChatMessage[], isProcessing: boolean): string[] {
    const items = buildDisplayItems(all, [], [], isProcessing);
    const flagsOf = deriveDisplayFlags({ items, rows: all, isProcessing });
    const texts = items.filter((item) => item.type === 'text' && flagsOf(item).showCopyRow);
    return texts.map((item) => flagsOf(item).turnTexts?.join(' ') ?? `${item.id} itself`);
  }
  const former = ['q itself', 'I ask Ann.', 'mail itself'];
  assert.deepEqual(findCopied(rows.slice(0, 4), true), former);
  assert.deepEqual(findCopied(rows, false), [...former, 'Let me see. It is 42.', 'The tests have failed.']);
});

test('work that goes on after a long text has no answer yet', () => {
  const longText = reply('a', 'word '.repeat(100));
  for (const [rows, expected] of [
    [[toolCall('x'), longText, toolCall('y')], false],
    [[toolCall('x'), longText, toolCall('y'), reply('b')], true],
  ] as const) {
    const all = [question('q'), ...rows];
    const items = buildDisplayItems(all, [], [], true);
    const flags = items.map(deriveDisplayFlags({ items, rows: all, isProcessing: true }));
    assert.equal(flags.find(({ running }) => running)?.hasResult, expected);
  }
});
