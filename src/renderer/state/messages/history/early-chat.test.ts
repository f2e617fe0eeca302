import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BridgeEmitter } from '../../../../common/bridge/endpoints.ts';
import { createEarlyChats } from './early-chat.ts';

type Events = Parameters<typeof createEarlyChats>[1];

function emitter<Payload>(): BridgeEmitter<Payload> {
  const listeners = new Set<(payload: Payload) => void>();
  return {
    on(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    emit(payload) {
      for (const listener of listeners) listener(payload);
    },
  };
}

function create() {
  const events: Events = {
    conversation: {
      userCreated: emitter(),
      statusChanged: emitter(),
      responseStream: emitter(),
      turnCompleted: emitter(),
      listChanged: emitter(),
    },
    realtime: { reconnected: emitter() },
  };
  const asked: string[] = [];
  const page = { items: [], has_more_before: false, has_more_after: false };
  const chats = createEarlyChats((id) => {
    asked.push(id);
    return { conversation: Promise.resolve(null), page: Promise.resolve(page) };
  }, events);
  const change = (conversation_id: string) =>
    events.conversation.listChanged.emit({ conversation_id, action: 'updated' });
  return { chats, asked, change };
}

test('a visit asks once, however often its page is drawn, and hands each answer over once', () => {
  const { chats, asked } = create();
  chats.open('a', 'first');
  chats.open('a', 'first');
  assert.deepEqual(asked, ['a']);
  assert.ok(chats.take('a', 'page'));
  assert.equal(chats.take('a', 'page'), undefined);
  assert.equal(chats.hasMissedEvents('a'), false);
  chats.open('a', 'second');
  assert.deepEqual(asked, ['a', 'a']);
});

test('what happens before the chat listens is never missed', () => {
  const { chats, change } = create();
  chats.open('a', 'first');
  change('b');
  assert.equal(chats.take('b', 'page'), undefined);
  assert.ok(chats.take('a', 'page'));
  change('a');
  assert.equal(chats.hasMissedEvents('a'), true, 'the page that was handed over may lack it');
  assert.equal(chats.take('a', 'conversation'), undefined, 'nor is a record from before it given later');

  chats.open('a', 'second');
  change('a');
  assert.equal(chats.take('a', 'page'), undefined, 'the chat asks for itself');
  assert.equal(chats.hasMissedEvents('a'), false);
});
