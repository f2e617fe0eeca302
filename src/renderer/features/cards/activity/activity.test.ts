import assert from 'node:assert/strict';
import { test } from 'node:test';
import { row } from '../../../../../test/support/chat-rows.ts';
import { t } from '../../../../../test/support/english.ts';
import type { AcpToolCallUpdate } from '../../../../common/records/tool-call.ts';
import { toToolStepItems } from './tool-steps.ts';
import { describeActivity, thinkingPreviewLine, toolStepDisplay } from './wording.ts';

const call = (update: Partial<AcpToolCallUpdate>) =>
  row('r', 'acp_tool_call', { update: { tool_call_id: 'k', ...update } });
const thought = (duration?: number, status = 'done') => row('t', 'thinking', { content: '', status, duration });

test('a step is named for people, and described only when that says something', () => {
  for (const [update, name, description] of [
    [{ title: 'Grep', kind: 'grep', rawInput: { pattern: 'a', path: 'src' } }, 'Grep', '"a" in src'],
    [{ title: 'commandExecution', kind: 'execute', raw_input: { command: 'ls' } }, 'Shell Command', 'ls'],
    [{ title: 'ls', kind: 'execute', rawInput: { command: 'ls' } }, 'ls', undefined],
    [{ title: 'mcpToolCall', kind: 'other', rawInput: { tool: 'tool_call', name: 'lookup' } }, 'lookup', undefined],
    [{ title: 'mcp__media__get_media_task' }, 'Task progress and results', undefined],
    [{ title: 'constructor', kind: 'execute' }, 'constructor', undefined],
    [{}, 'Tool', undefined],
  ] as const) {
    assert.deepEqual(
      toToolStepItems(call(update)).map((step) => toolStepDisplay(step, t)),
      [{ name, description }],
    );
  }
});

test('the input and the output of every kind of tool row are found', () => {
  const confirmationDetails = { type: 'exec', title: 'Run?', command: 'ls' } as const;
  const rows = [
    row('g', 'tool_group', [
      { call_id: 'a', name: 'Shell', status: 'Confirming', description: 'List', confirmationDetails },
      { call_id: 'b', name: 'Write', status: 'Error', result_display: { file_name: 'f', file_diff: '+x' } },
    ]),
    row('c', 'tool_call', { call_id: 'c', args: {}, output: { ok: true } }),
    row('n', 'tool_call', { call_id: '' }),
    call({
      status: 'completed',
      rawInput: 'pwd',
      content: [
        { type: 'content', content: { type: 'text', text: '/w' } },
        { type: 'terminal', terminal_id: 't' },
        { type: 'diff', path: 'f', new_text: '' },
      ],
    }),
  ];
  assert.deepEqual(
    rows.flatMap(toToolStepItems).map(({ status, input, output }) => [status, input, output]),
    [
      ['running', '{\n  "command": "ls"\n}', undefined],
      ['error', undefined, '+x'],
      ['pending', undefined, '{\n  "ok": true\n}'],
      ['completed', 'pwd', '/w\n[diff] f'],
    ],
  );
});

test('a refused edit shows what it would have changed in place of its input', () => {
  const diff = { type: 'diff', path: 'f', new_text: 'x' } as const;
  const update = { status: 'failed', is_cancelled: true, rawInput: { content: 'x' }, content: [diff] } as const;
  assert.partialDeepStrictEqual(toToolStepItems(call({ ...update, content: [diff] })), [
    { status: 'canceled', input: undefined, output: '', diffs: [diff] },
  ]);
});

test('the code block that an agent puts around an output is not shown, and one within it is', () => {
  const outputOf = (text: string) =>
    toToolStepItems(call({ content: [{ type: 'content', content: { type: 'text', text } }] }))[0]?.output;
  for (const [text, expected] of [
    ['```console\n$ ls\na b\n```\n', '$ ls\na b'],
    ['````\n```\nx\n```\n````', '```\nx\n```'],
    ['```console\nthe first of many li', 'the first of many li'],
    ['```\none\n```\nand\n```\ntwo\n```', '```\none\n```\nand\n```\ntwo\n```'],
  ] as const) {
    assert.equal(outputOf(text), expected);
  }
});

test('a group says what it does now, and afterwards what it did', () => {
  const refused = row('c', 'tool_call', { call_id: 'c', status: 'canceled' });
  const rows = [thought(70_000), call({ status: 'failed' }), refused, thought(5900), call({ title: 'Read' })];
  assert.equal(describeActivity(rows, true, t).title, 'Read');
  assert.deepEqual(describeActivity(rows, false, t), {
    title: 'Thought complete',
    summary: 'Thought 2 times, ran 2 operations',
    failureCount: 1,
    cancelCount: 1,
    duration: '1m 15s',
  });
  for (const untimed of [thought(), thought(-1), thought(1, 'thinking')]) {
    assert.equal(describeActivity([thought(42_000), untimed], false, t).duration, undefined);
  }
});

test('a folded thought shows its newest line while it grows, else its first that says something', () => {
  for (const [text, isActive, expected] of [
    ['## Plan:\n---\n- read it\r\n1. test it\n', false, 'read it'],
    ['## Plan:\n---\n- read it\r\n1. test it\n', true, 'test it'],
    ['Plan:', false, 'Plan:'],
    ['**Short answer:** run `ls`', false, 'Short answer: run ls'],
    ['Wrote [the report](out/report.md).', false, 'Wrote the report.'],
    ['x'.repeat(161), false, `${'x'.repeat(160)}…`],
    ['\n', true, ''],
  ] as const) {
    assert.equal(thinkingPreviewLine(text, isActive), expected);
  }
});
