import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { sampleRows, seedConversations, textRow } from '../../../../test/support/seed.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import type { MessagePage, MessageSearchPage } from '../../../common/records/message.ts';
import { openDatabase } from '../../base/database/open.ts';
import { createMessageService } from './service.ts';

const HUGE = `${'x'.repeat(1_000_000)}last line`;
const toolRow = (item: object) => ({ type: 'acp_tool_call', content: { update: { content: [item] } } });

const folder = createTemporaryFolder();
seedConversations(folder.path, [
  { id: 'long', rows: sampleRows(120) },
  {
    id: 'tools',
    rows: [
      { type: 'plan', content: { entries: [], turn_id: 'old' } },
      { type: 'plan', content: { entries: [], turn_id: 'new' } },
      toolRow({ type: 'content', content: { type: 'text', text: HUGE } }),
      toolRow({ type: 'diff', path: 'a.txt', new_text: HUGE }),
    ],
  },
  {
    id: 'words',
    rows: [
      textRow(`${'filler '.repeat(200)}The Zebra\ncrossed ${'filler '.repeat(200)}`),
      textRow('今天天气很好'),
      textRow('100% of "quoted" OR NEAR(x) in C#'),
      textRow('a hidden zebra', { hidden: true }),
      textRow('Größe 계약서.pdf'.normalize('NFD')),
    ],
  },
  { id: 'cut-off', rows: [textRow('A gir')] },
  {
    id: 'parent',
    rows: [textRow('an okapi'), ...Array(250).fill(textRow('-')), textRow('another okapi'), textRow('a late okapi')],
  },
  { id: 'fork' },
  { id: 'half-fork', rows: [textRow('an okapi')] },
  { id: 'doomed', rows: [textRow('a walrus')] },
]);
// What a backend leaves behind that is killed while a reply streams, the emoji split between two pieces.
const database = openDatabase(folder.path, false);
for (const piece of ['affe \ud83e', '\udd92']) createMessageService(database).append('cut-off', 'row-0', piece);
await createMessageService(database).copyHistory('parent', 'fork', 'row-251');
// The same for a backend that is killed in the middle of a fork.
database.sql('INSERT INTO unfinished_forks VALUES (?)').run('half-fork');
database.close();

const backend = await startTestBackend({ dataDir: folder.path });
after(() => backend.stop().then(folder.remove));

const page = (id: string, query = '') => backend.call<MessagePage>('GET', `/api/conversations/${id}/messages?${query}`);
const search = (keyword: string, query = '') =>
  backend.call<MessageSearchPage>('GET', `/api/messages/search?keyword=${encodeURIComponent(keyword)}&${query}`);
const rowIds = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `row-${from + index}`);

test('paging backwards and forwards meets every row once, oldest first', async () => {
  let current = await page('long', 'limit=50');
  const backwards = [...current.items];
  while (current.has_more_before) {
    current = await page('long', `limit=50&before=${current.oldest_cursor}`);
    backwards.unshift(...current.items);
  }
  const forwards = [...current.items];
  while (current.has_more_after) {
    current = await page('long', `limit=50&after=${current.newest_cursor}`);
    forwards.push(...current.items);
  }
  assert.deepEqual(
    backwards.map(({ id }) => id),
    rowIds(0, 120),
  );
  assert.deepEqual(forwards, backwards);
});

for (const { query, ids, more } of [
  { query: 'limit=10&anchor_message_id=row-60', ids: rowIds(55, 65), more: [true, true] },
  { query: 'limit=10&anchor_message_id=msg-1', ids: rowIds(0, 10), more: [false, true] },
  { query: 'limit=10&anchor_message_id=row-119', ids: rowIds(110, 120), more: [true, false] },
  { query: 'limit=1&anchor_message_id=row-60', ids: ['row-60'], more: [true, true] },
  { query: 'limit=0', ids: [], more: [true, false] },
]) {
  test(`the page for ${query} holds the right rows`, async () => {
    const { items, has_more_before, has_more_after } = await page('long', query);
    assert.deepEqual([items.map(({ id }) => id), [has_more_before, has_more_after]], [ids, more]);
  });
}

test('a page that cannot exist is refused', async () => {
  await assert.rejects(page('nobody'), { code: 'NOT_FOUND' });
  await assert.rejects(page('tools', 'anchor_message_id=row-60'), { code: 'NOT_FOUND' });
  await assert.rejects(page('long', 'before=soon'), { status: 400 });
});

test('a compact page shortens tool output but not file changes, and the whole row can be fetched', async () => {
  const [output, diff] = (await page('tools', 'limit=2&content_mode=compact')).items.map((row) => JSON.stringify(row));
  assert.ok(output && output.length < 10_000 && output.includes('"_compact":{"truncated":true}'));
  assert.ok(diff?.includes('last line') && !diff.includes('_compact'));
  assert.match(JSON.stringify(await backend.call('GET', '/api/conversations/tools/messages/row-2')), /last line/);
});

test('the latest row of a type is found behind newer rows', async () => {
  const latest = (type: string) => backend.call('GET', `/api/conversations/tools/messages/latest?type=${type}`);
  assert.partialDeepStrictEqual(await latest('plan'), { content: { turn_id: 'new' } });
  assert.equal(await latest('tips'), null);
});

for (const [keyword, id] of Object.entries({
  'zebra crossed': 'row-0',
  EBR: 'row-0',
  天气很: 'row-1',
  天气: 'row-1',
  好: 'row-1',
  '"quoted" OR NEAR(': 'row-2',
  '%': 'row-2',
  'c#': 'row-2',
  GRÖ: 'row-4',
  계약: 'row-4',
})) {
  test(`search finds ${keyword} and shows it in a short preview`, async () => {
    const { items } = await search(keyword);
    assert.deepEqual(
      items.map((hit) => [hit.conversation.id, hit.message_id]),
      [['words', id]],
    );
    const preview = items[0]?.preview_text ?? '';
    assert.ok(preview.toLowerCase().includes(keyword.toLowerCase()) && preview.length < 400, preview);
  });
}

test('search pages do not overlap, and the last one says so', async () => {
  const pages = await Promise.all([0, 1].map((number) => search('Question', `page=${number}&page_size=20`)));
  assert.deepEqual(
    pages.map(({ has_more }) => has_more),
    [true, false],
  );
  assert.equal(new Set(pages.flatMap(({ items }) => items.map((hit) => hit.message_id))).size, 40);
});

test('text that was streaming when the backend died is read and found', async () => {
  assert.equal((await search('giraffe')).items.length, 1);
  assert.deepEqual((await page('cut-off')).items[0]?.content, { content: 'A giraffe 🦒' });
});

test('a long history is copied up to the chosen row, and a copy that was cut off is gone', async () => {
  assert.equal((await search('okapi')).items.length, 5);
  assert.equal((await page('fork', 'limit=1')).items[0]?.id, 'row-251');
  await assert.rejects(page('half-fork'), { status: 404 });
});

test('a deleted conversation is no longer found', async () => {
  assert.equal((await search('walrus')).items.length, 1);
  await backend.call('DELETE', '/api/conversations/doomed');
  assert.deepEqual((await search('walrus')).items, []);
});
