import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settle } from 'node:timers/promises';
import { BackendHttpError } from '../../../common/backend-client/error.ts';
import { makeLocalFileRef } from '../../state/files/file-ref.ts';
import { createCommandQueue } from './engine/queue.ts';
import { type CommandDraft, createQueuedCommand, normalizeCommandQueueState } from './queue-state.ts';

const BUSY = new BackendHttpError({
  method: 'POST',
  path: '/',
  status: 409,
  body: { code: 'CONFLICT', error: 'already running' },
});

/** A queue in front of an agent whose answers the test gives by hand. A second one on `stored` is a reload. */
function setUp(inputs: string[] = [], stored = new Map<string, string>()) {
  const sent: string[] = [];
  const warnings: string[] = [];
  let request = Promise.withResolvers<void>();
  let isFree = true;
  const { operations, shown, examine } = createCommandQueue({
    conversationId: 'c',
    storage: {
      getItem: (key) => stored.get(key) ?? null,
      setItem: (key, value) => stored.set(key, value),
      removeItem: (key) => stored.delete(key),
    },
    isFree: () => isFree,
    execute({ input }) {
      sent.push(input);
      request = Promise.withResolvers();
      return request.promise;
    },
    log: () => {},
    warn: (reason) => warnings.push(reason),
  });
  const ids = inputs.map((input) => operations.enqueue({ input, files: [] })?.id ?? '');

  async function setFree(next: boolean): Promise<void> {
    isFree = next;
    examine();
    await settle();
  }

  return {
    ...operations,
    ids,
    sent,
    warnings,
    stored,
    setFree,
    waiting: () => shown.get().items.map(({ input }) => input),
    isPaused: () => shown.get().isPaused,
    hasFailedTurn: () => shown.get().hasFailedTurn === true,
    async start(): Promise<void> {
      operations.toggleMode();
      await settle();
    },
    async accept(): Promise<void> {
      request.resolve();
      await setFree(false);
    },
    async refuse(error: unknown): Promise<void> {
      request.reject(error);
      await settle();
    },
  };
}

test('a manual queue waits; an automatic one sends one item for each finished turn', async () => {
  const queue = setUp(['a', 'b', 'c']);
  await settle();
  assert.deepEqual(queue.sent, []);
  await queue.start();
  await queue.setFree(true);
  assert.deepEqual([queue.sent, queue.waiting()], [['a'], ['b', 'c']]);
  await queue.accept();
  assert.deepEqual(queue.sent, ['a']);
  await queue.setFree(true);
  assert.deepEqual([queue.sent, queue.waiting()], [['a', 'b'], ['c']]);
});

test('after a conflict the item goes again, quietly, once the agent was seen busy and then free', async () => {
  const queue = setUp(['a', 'b']);
  await queue.start();
  await queue.refuse(BUSY);
  await queue.setFree(true);
  assert.deepEqual([queue.sent, queue.waiting(), queue.warnings], [['a'], ['a', 'b'], []]);
  await queue.setFree(false);
  await queue.setFree(true);
  assert.deepEqual(queue.sent, ['a', 'a']);
});

test('any other failure puts the item back at the head and pauses until the person acts', async () => {
  const queue = setUp(['a', 'b']);
  await queue.start();
  await queue.refuse(new Error('No model'));
  await queue.setFree(true);
  assert.deepEqual([queue.sent, queue.waiting(), queue.warnings], [['a'], ['a', 'b'], ['pausedAfterFailure']]);
  assert.equal(queue.hasFailedTurn(), false);
  queue.remove(queue.ids[0] ?? '');
  await settle();
  assert.deepEqual(queue.sent, ['a', 'b']);
});

test('after a turn that failed the rest waits for the person, and then goes on by itself', async () => {
  const queue = setUp(['a', 'b', 'c']);
  await queue.start();
  await queue.accept();
  queue.holdAfterFailedTurn();
  await queue.setFree(true);
  assert.deepEqual([queue.sent, queue.waiting(), queue.isPaused()], [['a'], ['b', 'c'], true]);
  // What the person reads after a reload, too.
  assert.deepEqual([queue.hasFailedTurn(), setUp([], queue.stored).hasFailedTurn()], [true, true]);
  queue.prioritize(queue.ids[1] ?? '');
  await settle();
  await queue.accept();
  await queue.setFree(true);
  assert.deepEqual(queue.sent, ['a', 'b', 'c']);
});

test('an item that was in flight at a reload is neither lost nor sent twice; one that was taken is gone', async () => {
  const queue = setUp(['a', 'b']);
  await queue.start();
  const reloaded = setUp([], new Map(queue.stored));
  await reloaded.setFree(true);
  assert.deepEqual([reloaded.waiting(), reloaded.isPaused(), reloaded.sent], [['a', 'b'], true, []]);
  await queue.accept();
  assert.deepEqual(setUp([], queue.stored).waiting(), ['b']);
});

test('a full queue keeps room for the item in flight to come back', async () => {
  const inputs = Array.from({ length: 20 }, (_, index) => `m${index}`);
  const queue = setUp(inputs);
  await queue.start();
  assert.equal(queue.enqueue({ input: 'one more', files: [] }), undefined);
  await queue.refuse(BUSY);
  assert.deepEqual([queue.waiting(), queue.warnings], [inputs, ['queueFull']]);
});

test('nothing leaves while an item is dragged, and then the new head goes', async () => {
  const queue = setUp(['a', 'b', 'c']);
  queue.lockInteraction();
  await queue.start();
  queue.reorder(queue.ids[0] ?? '', queue.ids[2] ?? '');
  queue.unlockInteraction();
  await settle();
  assert.deepEqual([queue.sent, queue.waiting()], [['b'], ['c', 'a']]);
});

test('an item sent into a running turn returns to the head when that fails', async () => {
  const queue = setUp(['a', 'b']);
  await queue.setFree(false);
  queue.sendAtOnce(queue.ids[1] ?? '');
  await queue.refuse(new Error('Gone'));
  assert.deepEqual([queue.sent, queue.waiting()], [['b'], ['b', 'a']]);
});

test('"Send now" sends one item, and what is saved after it waits like the rest', async () => {
  const queue = setUp(['a', 'b', 'c']);
  await queue.setFree(false);
  queue.prioritize(queue.ids[1] ?? '');
  await queue.setFree(true);
  await queue.accept();
  queue.enqueue({ input: 'd', files: [] });
  await queue.setFree(true);
  assert.deepEqual([queue.sent, queue.waiting()], [['b'], ['a', 'c', 'd']]);
});

test('"Stop" after "Send now" leaves the item in the queue', async () => {
  const queue = setUp(['a']);
  await queue.setFree(false);
  queue.prioritize(queue.ids[0] ?? '');
  queue.withdrawPriority();
  await queue.setFree(true);
  assert.deepEqual([queue.sent, queue.waiting()], [[], ['a']]);
});

test('each limit refuses with its own reason', () => {
  const files = Array.from({ length: 51 }, (_, index) => makeLocalFileRef(`/f${index}`));
  const cases: [Partial<CommandDraft>, string?][] = [
    [{ input: ' \n' }, 'emptyInput'],
    [{ input: 'x'.repeat(20_000) }],
    [{ input: 'x'.repeat(20_001) }, 'inputTooLong'],
    [{ files }, 'tooManyFiles'],
    [{ files: files.with(50, makeLocalFileRef('/f0')) }],
    [{ skillRules: '语'.repeat(90_000) }, 'queueTooLarge'],
  ];
  for (const [draft, reason] of cases) {
    const queue = setUp();
    queue.enqueue({ input: 'x', files: [], ...draft });
    assert.deepEqual([queue.warnings[0], queue.waiting().length], [reason, reason ? 0 : 1]);
  }
});

test('whatever was stored loads as a valid queue', () => {
  const item = createQueuedCommand({ input: 'a', files: [] });
  const large = { ...item, skillRules: 'x'.repeat(100_000) };
  const rubbish = [null, { ...item, input: ' ' }, { ...item, files: ['/plain'] }, { ...item, created_at: 'now' }];
  assert.deepEqual(normalizeCommandQueueState({ items: rubbish, isPaused: true, mode: 'AUTO' }), {
    items: [],
    isPaused: false,
    mode: 'manual',
  });
  assert.equal(normalizeCommandQueueState({ items: [...rubbish, ...Array(30).fill(item)] }).items.length, 20);
  assert.equal(normalizeCommandQueueState({ items: [large, large, large, item] }).items.length, 2);
});
