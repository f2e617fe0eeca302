import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import type { Confirmation, ConfirmationRemoved } from '../../../../common/records/confirmation.ts';
import { createMessageStore } from '../../../state/messages/message-store.ts';
import { createRowWriter } from '../stream/frame-rows.ts';
import { followOpenRequests } from './follow-requests.ts';
import { getRequestIds } from './request-rows.ts';

/**
 * Both ids are equal here, so a removal by id also meets the call_id that the list is filtered by.
 */
const request = (id: string, more?: Partial<Confirmation>): Confirmation => ({ id, call_id: id, options: [], ...more });

function openChat() {
  const store = createMessageStore([], queueMicrotask);
  const writeRow = createRowWriter(store);
  let list = Promise.withResolvers<Confirmation[]>();
  // These do nothing until followOpenRequests registers its listeners, which then take their
  // place. A test fires an event by calling them.
  const events = { remove: (_event: ConfirmationRemoved) => {}, reconnect: () => {} };
  const listen = (listeners: Partial<typeof events>) => {
    Object.assign(events, listeners);
    return () => {};
  };
  followOpenRequests('c', store, {
    list: () => list.promise,
    onRemoved: (remove) => listen({ remove }),
    onReconnected: (reconnect) => listen({ reconnect }),
  });
  return {
    events,
    // Answers the request that is waiting and sets up a new promise for the next one. Waiting for
    // setImmediate lets the pending microtasks finish, with them the store's queued work.
    async answerList(...open: Confirmation[]) {
      list.resolve(open);
      list = Promise.withResolvers();
      await settled();
    },
    async stream(tool_call_id: string) {
      const data = { tool_call: { tool_call_id }, options: [] };
      writeRow({ type: 'acp_permission', conversation_id: 'c', msg_id: `frame-${tool_call_id}`, data });
      await settled();
    },
    cards: () => store.snapshot().map((row) => `${row.type} ${getRequestIds(row)[0]}`),
  };
}

test('open requests come back as cards, once each, whether the list or the frame is first', async () => {
  const chat = openChat();
  await chat.stream('a');
  const question = request('q', { questions: [{ question: 'Why?' }] });
  // 'a' already has a card from its frame, the question is listed twice but shown once, and an
  // empty list of questions makes a plain permission.
  await chat.answerList(request('a'), request('p', { questions: [] }), question, question, request('b'));
  // The frame of 'b' comes after its listed card, and still one card is left, now of the frame's
  // type.
  await chat.stream('b');
  assert.deepEqual(chat.cards(), ['acp_permission a', 'permission p', 'ask q', 'acp_permission b']);
});

test('a request that is answered elsewhere loses its card, even when the list still names it', async () => {
  const chat = openChat();
  await chat.stream('a');
  await chat.stream('b');
  chat.events.remove({ conversation_id: 'c', id: 'a' });
  // An event of another conversation must not touch the card 'b'.
  chat.events.remove({ conversation_id: 'other', id: 'b' });
  await chat.answerList(request('a'), request('b'));
  assert.deepEqual(chat.cards(), ['acp_permission b']);
});

test('after a lost connection the cards are those that are open now', async () => {
  const chat = openChat();
  await chat.answerList(request('ended'), request('kept'));
  chat.events.reconnect();
  // This card came after the list was asked for, so it stays although the list does not name it.
  // 'ended' was shown before and is no longer listed, so it goes.
  await chat.stream('newer');
  await chat.answerList(request('kept'), request('missed'));
  assert.deepEqual(chat.cards(), ['permission kept', 'acp_permission newer', 'permission missed']);
});
