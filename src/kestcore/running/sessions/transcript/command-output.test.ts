import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createOutputCollector } from './command-output.ts';

test('what Codex tells of a command in pieces is there when the command has ended', () => {
  const withOutput = createOutputCollector();
  for (const data of ['one\n', 'two\n']) {
    withOutput({ toolCallId: 'call', _meta: { terminal_output_delta: { data, terminal_id: 'call' } } });
  }
  withOutput({ toolCallId: 'other', _meta: { terminal_output_delta: { data: 'else', terminal_id: 'other' } } });
  assert.partialDeepStrictEqual(withOutput({ toolCallId: 'call', status: 'failed' }), {
    content: [{ content: { text: 'one\ntwo\n' } }],
  });
});
