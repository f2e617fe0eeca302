import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { createOutputCollector } from './command-output.ts';

const pieceOf = (toolCallId: string, data: string): ToolCallUpdate => ({
  toolCallId,
  _meta: { terminal_output_delta: { data, terminal_id: toolCallId } },
});

test('what an agent tells of a command in pieces is shown while it runs, and whole when it has ended', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const reports: ToolCallUpdate[] = [];
  const withOutput = createOutputCollector((call) => reports.push(call));
  for (const data of ['one\n', 'two\n']) assert.equal(withOutput(pieceOf('call', data)), undefined);
  withOutput(pieceOf('other', 'else'));
  t.mock.timers.tick(1_000);
  assert.partialDeepStrictEqual(reports, [
    { toolCallId: 'call', content: [{ content: { text: 'one\ntwo\n' } }] },
    { toolCallId: 'other', content: [{ content: { text: 'else' } }] },
  ]);

  // Claude repeats all of it at the end, with what its last look has missed.
  withOutput({ toolCallId: 'call', _meta: { terminal_output: { data: 'one\ntwo\nthree\n' } } });
  const ended = withOutput({
    toolCallId: 'call',
    status: 'failed',
    content: [{ type: 'terminal', terminalId: 'call' }],
  });
  assert.partialDeepStrictEqual(ended, { content: [{ content: { text: 'one\ntwo\nthree\n' } }] });
  t.mock.timers.tick(1_000);
  assert.equal(reports.length, 2);
});

test('of an endless output the end is kept, and marked as such', () => {
  const withOutput = createOutputCollector(() => {});
  for (let line = 0; line < 60_000; line += 1) withOutput(pieceOf('call', `this is line ${line}\n`));
  const [item] = withOutput({ toolCallId: 'call', status: 'completed' })?.content ?? [];
  assert.ok(item?.type === 'content' && item.content.type === 'text');
  assert.match(item.content.text, /this is line 59999\n$/);
  assert.ok(item.content.text.length < 300_000);
  assert.deepEqual(item.content._meta, { truncated: true });
});
