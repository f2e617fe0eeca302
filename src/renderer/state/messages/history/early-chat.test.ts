/*
 * Tests how early answers are handed over, with emitters for the app's events and an `askFor` that
 * notes each id. Its answers are promises already resolved, and each test runs through without
 * waiting, well within the time for which an answer may be used.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createEmitter } from '../../../../../test/support/emitter.ts';
import { createEarlyChats } from './early-chat.ts';

type Events = Parameters<typeof createEarlyChats>[1];

function create() {
  const events: Events = {
    conversation: {
      userCreated: createEmitter(),
      statusChanged: createEmitter(),
      responseStream: createEmitter(),
      turnCompleted: createEmitter(),
      listChanged: createEmitter(),
    },
    realtime: { reconnected: createEmitter() },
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
  // A new visit key asks again, even for the same conversation.
  chats.open('a', 'second');
  assert.deepEqual(asked, ['a', 'a']);
});

test('what happens before the chat listens is never missed', () => {
  const { chats, change } = create();
  chats.open('a', 'first');
  change('b');
  assert.equal(chats.take('b', 'page'), undefined);
  assert.ok(chats.take('a', 'page'));
  // The page has been taken by now, so this event may be absent from it, and the chat has to load
  // again.
  change('a');
  assert.equal(chats.hasMissedEvents('a'), true, 'the page that was handed over may lack it');
  assert.equal(chats.take('a', 'conversation'), undefined, 'nor is a record from before it given later');

  chats.open('a', 'second');
  // Here the event comes before the page is taken. The page is then withheld, and since the chat
  // must load one anyway, nothing counts as missed.
  change('a');
  assert.equal(chats.take('a', 'page'), undefined, 'the chat asks for itself');
  assert.equal(chats.hasMissedEvents('a'), false);
});
