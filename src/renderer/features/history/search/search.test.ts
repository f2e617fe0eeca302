/*
 * Checks the cutting of snippets, the removal of Markdown and the paging of the message search,
 * which runs against requests that are answered within the test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerRequests, silenceConsole } from '../../../../../test/support/page-globals.ts';
import { splitAtKeyword } from '../../../base/values/text.ts';
import { createMessageSearch } from './message-search.ts';
import { buildSearchSnippet, withoutMarkdown } from './snippet.ts';

silenceConsole();

test('a snippet shows the keyword with what stands around it', () => {
  const [a, b, long] = [(count: number) => 'a'.repeat(count), (count: number) => 'b'.repeat(count), 'k'.repeat(30)];
  // In the third row 34 characters before, 6 of the keyword and 58 after make 98, within the limit
  // of 110. In the last row 34 + 30 + 58 would be 122, so the window is centred and leaves (110 -
  // 30) / 2 = 40 on each side.
  for (const [text, keyword, expected] of [
    [' one\n\ttwo ', 'three', 'one two'],
    [a(150), ' ', `${a(110)}...`],
    [`${a(100)}Needle${b(94)}`, 'needle', `...${a(34)}Needle${b(58)}...`],
    [a(100) + long + b(70), long, `...${a(40)}${long}${b(40)}...`],
  ] as const) {
    assert.equal(buildSearchSnippet(text, keyword), expected);
  }
  assert.deepEqual(splitAtKeyword('axb A.b(', 'a.b('), ['axb ', 'A.b(', '']);
});

test('an answer that comes after the keyword was cleared is dropped, and a failed page is asked for again', async (t) => {
  let isDown = false;
  answerRequests(t, ({ path }) =>
    isDown
      ? Response.json({}, { status: 500 })
      : Response.json({
          items: [{ conversation: { id: 'c' }, message_id: /page=(\d)/.exec(path)?.[1] }],
          has_more: true,
        }),
  );
  const search = createMessageSearch();
  // The one hit of each answer takes its id from the page number in the request, so the ids tell
  // which pages arrived.
  const listPages = () => search.get().hits.map((hit) => hit.message_id);
  // The first search is still waiting when the second clears the state, so its answer no longer
  // finds its own pending state in the store.
  await Promise.all([search.search('old'), search.search('')]);
  assert.deepEqual(listPages(), []);

  await search.search('new');
  // The loop sets the outer isDown. In each round the first call takes the next page out of the
  // state, so the second sends nothing. Page 1 fails in the first round, remains the next page,
  // and arrives in the second.
  for (isDown of [true, false]) await Promise.all([search.loadMore(), search.loadMore()]);
  assert.deepEqual(listPages(), ['0', '1']);
});

test('a hit is shown without the marks of Markdown, and with those that mean something else', () => {
  const hit =
    '# Why The loop in `src/cart.ts` added **each** _unit_ [price](https://a.example): 2 * 3 of a_b_c in C# now';
  assert.equal(withoutMarkdown(hit), 'Why The loop in src/cart.ts added each unit price: 2 * 3 of a_b_c in C# now');
});
