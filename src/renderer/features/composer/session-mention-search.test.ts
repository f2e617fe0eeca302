import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate as settle } from 'node:timers/promises';
import { createSessionMentionSearch } from './session-mention-search.ts';

function setUp(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const requests: { q?: string; cursor?: string; answer(id: string, next?: string): void; fail(): void }[] = [];
  const { results, search, loadMore } = createSessionMentionSearch(
    ({ q, cursor }) =>
      new Promise((resolve, reject) => {
        const answer = (id: string, next_cursor?: string) =>
          resolve({ items: [{ id, name: id, modified_at: 0 }], next_cursor });
        requests.push({ q, cursor, answer, fail: () => reject(new Error('No connection')) });
      }),
  );
  let callOff = () => {};

  function type(query: string, pauseMs = 180): void {
    callOff();
    callOff = search({ query, conversationId: 'open' });
    t.mock.timers.tick(pauseMs);
  }

  const readIds = () => settle().then(() => results.get().items.map(({ id }) => id));
  return { requests, type, loadMore, readIds };
}

test('only a pause in the typing asks, and a late answer to an earlier query is dropped', async (t) => {
  const { requests, type, readIds } = setUp(t);
  type('p', 179);
  type('pl');
  type('pla');
  assert.deepEqual(
    requests.map(({ q }) => q),
    ['pl', 'pla'],
  );
  requests[1]?.answer('plan');
  requests[0]?.answer('plot');
  assert.deepEqual(await readIds(), ['plan']);
});

test('while an answer is awaited, only those former items stay that fit the query', async (t) => {
  const { requests, type, readIds } = setUp(t);
  type('');
  requests[0]?.answer('Salaries');
  assert.deepEqual(await readIds(), ['Salaries']);
  type('sal', 0);
  assert.deepEqual(await readIds(), ['Salaries']);
  type('travel', 0);
  assert.deepEqual(await readIds(), []);
});

test('a further page is asked for once, and its failure keeps the list while a failed search empties it', async (t) => {
  const { requests, type, loadMore, readIds } = setUp(t);
  type('');
  requests[0]?.answer('first', 'next');
  await settle();

  loadMore();
  loadMore();
  requests[1]?.fail();
  assert.deepEqual(await readIds(), ['first']);
  loadMore();
  requests[2]?.answer('second');
  assert.deepEqual(await readIds(), ['first', 'second']);
  loadMore();
  assert.deepEqual(
    requests.map(({ cursor }) => cursor),
    [undefined, 'next', 'next'],
  );

  type('x');
  requests[3]?.fail();
  assert.deepEqual(await readIds(), []);
});
