import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTask } from 'node:timers/promises';
import { answerRequests, pretendPageWithSockets, silenceConsole } from '../../../../test/support/page-globals.ts';
import { fromApiTurnCompleted } from '../../../common/api/turn-completed.ts';
import type { ConversationRuntimeState } from '../../../common/records/conversation.ts';
import { conversationMarks, markTurnCompleted } from './conversation-marks.ts';
import { createRuntimeGate, followRuntime } from './runtime-gate.ts';
import { applyTurnCompleted, getRuntimeView, hydrateRuntimeView } from './runtime-view.ts';

silenceConsole();

const IDLE = fromApiTurnCompleted({}).runtime;
const RUNNING = { ...IDLE, state: 'running', can_send_message: false, is_processing: true, turn_id: 'a' };
const STEERABLE = { ...RUNNING, supports_midturn_delivery: true };

function describeView(id: string): string {
  const { state, isProcessing, canSendMessage, localStopping } = getRuntimeView(id);
  return [state, isProcessing && 'working', canSendMessage && 'open', localStopping && 'stopping']
    .filter(Boolean)
    .join(' ');
}

type Step = (id: string, gate: ReturnType<typeof createRuntimeGate>) => unknown;
const read =
  (summary: ConversationRuntimeState): Step =>
  (id) =>
    hydrateRuntimeView(id, summary);
const complete =
  (turnId: string): Step =>
  (id) =>
    applyTurnCompleted(id, turnId, IDLE);
const send: Step = (_, gate) => gate.markSendStarted();
const accept: Step = (_, gate) => gate.markSendAccepted('a', RUNNING);
const fail: Step = (_, gate) => gate.markSendFailed({ kind: 'ordinary', reason: '' });
const stop: Step = (_, gate) => gate.markStopRequested('a');

const CASES: [name: string, steps: Step[], expected: string][] = [
  ['an idle block does not undo a send that is under way', [send, read(IDLE)], 'starting working'],
  ['an accepted send runs', [send, accept], 'running working'],
  ['the end of the turn opens the gate', [send, accept, complete('a')], 'idle open'],
  ['a late answer does not reopen a finished turn', [send, complete('a'), accept, read(RUNNING)], 'idle open'],
  ['nor does one that is later still', [complete('a'), complete('b'), read(RUNNING)], 'idle open'],
  ['the end of another turn changes nothing', [read(RUNNING), complete('b')], 'running working'],
  ['a failed send opens the gate', [send, fail], 'idle open'],
  ['a send that fails in mid-turn leaves the agent working', [read(STEERABLE), send, fail], 'running working open'],
  [
    'an agent that waits for an answer takes no messages',
    [read({ ...STEERABLE, state: 'waiting_confirmation' })],
    'waiting_confirmation working',
  ],
  ['a turn that is being cancelled holds the gate', [read({ ...IDLE, state: 'cancelling' })], 'cancelling working'],
  ['a stop asked for early shows once its turn is known', [stop, read(RUNNING)], 'running working stopping'],
  [
    'a failed restart opens the gate',
    [(_, gate) => gate.markRestartStarted(), (_, gate) => gate.markRestartFailed(null, '')],
    'idle open',
  ],
];

for (const [name, steps, expected] of CASES) {
  test(name, (t) => {
    answerRequests(t, () => Response.json({ runtime: STEERABLE }));
    for (const step of steps) step(name, createRuntimeGate(name));
    assert.equal(describeView(name), expected);
  });
}

test('the view follows the backend', async (context) => {
  const { latest, measureReconnectMs } = pretendPageWithSockets(context);
  const receive = (name: string, data: object) => latest().receive({ name, data });
  async function expectView(id: string, expected: string): Promise<void> {
    for (let tries = 0; tries < 1000 && describeView(id) !== expected; tries += 1) await nextTask();
    assert.equal(describeView(id), expected);
  }

  await context.test('a gate that no event will open is opened by reading the backend again', async (t) => {
    let runtime: ConversationRuntimeState = RUNNING;
    answerRequests(t, () => Response.json({ runtime }));
    t.after(followRuntime('c'));
    latest().accept();
    await expectView('c', 'running working');

    runtime = IDLE;
    measureReconnectMs();
    latest().accept();
    await expectView('c', 'idle open');

    createRuntimeGate('c').markSendFailed({ kind: 'busy_conflict', reason: 'runtime is shutting down' });
    await expectView('c', 'starting working');
    context.mock.timers.tick(3000);
    await expectView('c', 'idle open');
  });

  await context.test('what happens while an answer is on its way is not undone by it', async (t) => {
    const answers: PromiseWithResolvers<ConversationRuntimeState>[] = [];
    t.mock.method(globalThis, 'fetch', async () => {
      const answer = Promise.withResolvers<ConversationRuntimeState>();
      answers.push(answer);
      return Response.json({ runtime: await answer.promise });
    });
    async function answer(place: number, runtime: ConversationRuntimeState): Promise<void> {
      answers[place]?.resolve(runtime);
      for (let task = 0; task < 20; task += 1) await nextTask();
    }
    function end(turn_id: string): void {
      const event = fromApiTurnCompleted({ session_id: 'late', turn_id });
      markTurnCompleted(event);
      receive('turn.completed', event);
    }
    t.after(followRuntime('late'));

    end('a');
    end('b');
    await answer(0, RUNNING);
    assert.equal(describeView('late'), 'idle open');
    assert.equal(conversationMarks.get().generatingConversationIds.has('late'), false);

    receive('message.stream', { conversation_id: 'late', type: 'ask', data: {} });
    receive('confirmation.remove', { conversation_id: 'late', id: 'x' });
    await answer(2, { ...STEERABLE, turn_id: 'c' });
    await answer(1, { ...STEERABLE, turn_id: 'c', state: 'waiting_confirmation', pending_confirmations: 1 });
    assert.equal(describeView('late'), 'running working open');

    // The end of "c" is lost.
    end('d');
    await answer(3, IDLE);
    assert.equal(describeView('late'), 'idle open');
  });
});
