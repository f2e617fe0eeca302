import assert from 'node:assert/strict';
import { test } from 'node:test';
import { describeFailure } from '../../../base/acp/service.ts';
import { createRowWriter } from './row-writer.ts';
import { textIn } from './tool-rows.ts';
import { createTranscript } from './transcript.ts';

test('on a full disk no write throws, also not in a timer, and the frame that ends the turn goes out', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  function refuse(): never {
    throw new Error('database or disk is full');
  }
  const messages = {
    timeOfNext: () => 1,
    insert: refuse,
    update: refuse,
    append: refuse,
    settle: refuse,
    find: refuse,
  };
  const frameTypes: string[] = [];
  const failures: unknown[] = [];
  const writer = createRowWriter(
    { messages, sendFrame: ({ type }) => frameTypes.push(type) },
    'chat',
    'turn',
    (error) => failures.push(error),
  );
  const transcript = createTranscript(writer, { turnId: 'turn', isKestrix: false, keepPicture: () => undefined });

  for (let count = 0; count < 100; count += 1) {
    transcript.record({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'word ' } });
  }
  t.mock.timers.tick(1_000);
  const failure = describeFailure(failures[0]);
  transcript.fail(failure);
  assert.deepEqual([failure.code, frameTypes.at(-1)], ['KESTUI_DISK_FULL', 'error']);
});

test('each message, and what is said after a step of the plan, is a text of its own', () => {
  const { transcript, rowTypes } = startTranscript();
  const countTexts = () => rowTypes.filter((type) => type === 'text').length;
  for (const text of ['Begun.', 'Halfway.', 'Done.']) {
    transcript.record({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } });
    transcript.record({ sessionUpdate: 'plan', entries: [] });
  }
  assert.equal(countTexts(), 3);
  for (const messageId of ['first', 'first', 'second']) {
    transcript.record({ sessionUpdate: 'agent_message_chunk', messageId, content: { type: 'text', text: 'More.' } });
  }
  assert.equal(countTexts(), 5);
});

test('what a command of an earlier turn still prints is no step of this one', () => {
  const { transcript, rowTypes } = startTranscript();
  transcript.record({ sessionUpdate: 'tool_call_update', toolCallId: 'server', content: [] });
  transcript.recordCall({ toolCallId: 'server', status: 'failed' }, { isCancelled: true });
  assert.deepEqual(rowTypes, []);
});

test('what a command has printed is no reason for a request of the agent', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { transcript } = startTranscript();
  transcript.record({ sessionUpdate: 'tool_call', toolCallId: 'call', title: 'make', kind: 'execute' });
  const _meta = { terminal_output_delta: { data: 'Say yes to what follows' } };
  transcript.record({ sessionUpdate: 'tool_call_update', toolCallId: 'call', _meta });
  t.mock.timers.tick(1_000);
  assert.equal(textIn(transcript.recordCall({ toolCallId: 'call' }, { isAsking: true }).call), undefined);
});

function startTranscript() {
  const rowTypes: string[] = [];
  const write = () => {};
  const messages = {
    timeOfNext: () => 1,
    insert: ({ type }: { type: string }) => void rowTypes.push(type),
    update: write,
    append: write,
    settle: write,
    find: () => undefined,
  };
  const writer = createRowWriter({ messages, sendFrame: write }, 'chat', 'turn');
  const transcript = createTranscript(writer, { turnId: 'turn', isKestrix: false, keepPicture: () => undefined });
  return { transcript, rowTypes };
}
