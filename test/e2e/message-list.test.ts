/*
 * Checks how the message list loads, scrolls and keeps its place, in a window of fixed size. Four
 * conversations are seeded before the tests, and the last two tests make their own with a scripted
 * agent. A listener on the page records the queries for messages, and opening a conversation
 * through the helper empties that record first. Most tests then measure rows or scroll offsets in
 * the browser before and after something arrives, often holding the request back so that the first
 * measurement comes in time.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ApiConversation } from '../../src/common/records/conversation.ts';
import type { TestApplication } from '../support/application.ts';
import { createConversation } from '../support/conversations.ts';
import { holdRequests } from '../support/hold-requests.ts';
import { readSampleDocument } from '../support/preview-page.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { textRow } from '../support/seed.ts';
import { startSeededApplication } from '../support/seeded-application.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

/**
 * With 200 rows and pages of 50, the newest page holds rows 150 to 199. Row 150 is therefore the
 * oldest one on screen before older rows come, and 149 the nearest of those. Questions have the
 * even indexes, so "Question 10" is row 20.
 */
const ROW_COUNT = 200;
/** Questions and answers of very uneven heights. */
const ROWS = Array.from({ length: ROW_COUNT }, (_, index) =>
  index % 2 === 0
    ? textRow(`Question ${index / 2}`, { position: 'right' })
    : textRow(`Answer${'\n\nMore.'.repeat(index % 7)}`),
);

let app: TestApplication;
let queries: string[] = [];

before(async () => {
  app = await startSeededApplication([
    ...['paged', 'jumped'].map((id) => ({ id, rows: ROWS })),
    { id: 'pictured', rows: ROWS.with(9, textRow('![A chart](https://pictures.test/chart.svg)')) },
    {
      id: 'damaged',
      rows: [
        { type: 'tips', content: { type: 'info', content: {} } },
        { type: 'tool_group', content: {} },
        textRow('The end'),
      ],
    },
  ]);
  await app.page.setViewportSize({ width: 1280, height: 800 });
  // A URL without "/messages?" has no second part and goes in as an empty string, which none of
  // the checks match. The callback reads the variable at each request, so it fills the new array
  // that `open` puts there.
  app.page.on('request', (request) => queries.push(request.url().split('/messages?')[1] ?? ''));
});

// If the start has failed, `app` is still undefined, and a plain call would add a second error to
// the first.
after(() => app?.stop());

const scroller = () => app.page.getByTestId('message-list-scroller');
const rowAt = (index: number) => app.page.locator(`#message-row-${index}`);
const distanceToBottom = () => scroller().evaluate((list) => list.scrollHeight - list.scrollTop - list.clientHeight);
/**
 * scrollTop can be a fraction while the two heights are rounded, so the distance need not be
 * exactly 0 at the end.
 */
const waitForBottom = () => waitFor('the list to be at its bottom', async () => (await distanceToBottom()) < 2);

async function open(id: string): Promise<void> {
  // Emptied before the visit, or the requests of an earlier test could satisfy the checks of this
  // one.
  queries = [];
  await app.visit(`/conversation/${id}`);
}

test('the list opens at its newest page, and older rows come in without moving those on screen', async () => {
  await open('paged');
  await rowAt(ROW_COUNT - 1)
    .getByText('Answer')
    .waitFor();
  await waitForBottom();
  assert.ok(queries.includes('limit=50&content_mode=compact'));
  assert.ok(!queries.some((query) => query.startsWith('limit=50&before=')));

  // The older rows are held back until row 150 has been measured at the top of the list. Without
  // this they could arrive between the scroll and the measurement, and a jump would go unnoticed.
  const release = await holdRequests(app.page, /limit=50&before=/, { times: 1 });
  await scroller().evaluate((list) => list.scrollTo({ top: 0 }));
  await waitFor('the request for older rows', () => queries.some((query) => query.startsWith('limit=50&before=')));
  const placeBefore = await rowAt(150).boundingBox();
  release();
  await rowAt(149).waitFor({ state: 'attached' });
  const placeAfter = await rowAt(150).boundingBox();
  // Rows put in above would push row 150 down by their whole height unless the list corrects its
  // scroll position.
  assert.ok(placeBefore && placeAfter && Math.abs(placeAfter.y - placeBefore.y) < 2, 'the row has moved');

  await app.page.getByRole('button', { name: 'Scroll to bottom' }).click();
  await waitForBottom();
});

test('the rail jumps to a question that is not loaded, and every row lies between it and the end', async () => {
  await open('jumped');
  const zone = app.page.getByTestId('message-anchor-rail-zone');
  await waitFor('the rail to ask for all rows', () => queries.some((query) => query.startsWith('limit=200')));
  await zone.locator('[data-anchor-index="100"]').waitFor();
  await zone.evaluate((ticks) => ticks.scrollTo({ top: 0 }));
  await app.page.getByRole('button', { name: 'Jump to message 11: Question 10' }).hover();
  // Who reads backwards comes from the rows to the way on.
  await app.page.locator('nav:has([data-anchor-index]) ~ * .message-item').first().waitFor();
  const card = await app.page.getByTestId('message-anchor-preview').filter({ hasText: 'Question 10' }).boundingBox();
  assert.ok(card);
  // The pointer travels to the card in 30 steps, as a hand would, so the card has to stay open on
  // the way.
  await app.page.mouse.move(card.x + 40, card.y + card.height / 2, { steps: 30 });
  await app.page.getByTestId('message-anchor-preview').click();

  const highlighted = app.page.locator('#message-row-20[data-highlighted]');
  // Compares the middle of the row with the middle of the list, and allows 20 pixels between them.
  const [row, list] = [await highlighted.boundingBox(), await scroller().boundingBox()];
  assert.ok(row && list && Math.abs(row.y + row.height / 2 - (list.y + list.height / 2)) < 20, 'it is not centred');
  assert.ok(queries.some((query) => query.includes('anchor_message_id=row-20')));
  await highlighted.waitFor({ state: 'detached' });

  const seen = await scroller().evaluate(async (element) => {
    // Neighbouring views overlap, and a set keeps a repeated id once, at the place where it was
    // first seen.
    const ids = new Set<string>();
    // Starting at -1 lets the first turn run even at offset 0. Each turn notes the offset and then
    // scrolls on by one visible height; at the bottom the offset stays as it was and the loop
    // ends.
    for (let top = -1; element.scrollTop > top; element.scrollBy({ top: element.clientHeight })) {
      // A frame has to pass before the rows for the new offset can be read.
      await new Promise(requestAnimationFrame);
      top = element.scrollTop;
      for (const { id } of element.querySelectorAll('.message-item')) ids.add(id);
    }
    return [...ids];
  });
  const expected = ROWS.map((_, index) => `message-row-${index}`).slice(20);
  // Rows above the question may have been seen first, so the end is compared: the last 180 ids
  // must be rows 20 to 199 without a gap.
  assert.deepEqual(seen.slice(-expected.length), expected);
});

test('a message that was searched for stays in its place when a picture above it arrives', async () => {
  const release = Promise.withResolvers<void>();
  const body = '<svg xmlns="http://www.w3.org/2000/svg" width="400" height="400"/>';
  await app.page.route('**/chart.svg', (route) =>
    release.promise.then(() => route.fulfill({ body, contentType: 'image/svg+xml' })),
  );
  await app.page.getByRole('button', { name: 'Search messages' }).click();
  const dialog = app.page.getByRole('dialog');
  await dialog.getByRole('textbox').fill('Question 5');
  await dialog.getByRole('button', { name: /pictured.*Question 5$/ }).click();
  await app.page.locator('#message-row-10[data-highlighted]').waitFor();
  await rowAt(9).locator('img').waitFor({ state: 'attached' });
  const placeBefore = await rowAt(10).boundingBox();

  release.resolve();
  // The picture is 400 pixels high, so a row of more than 300 shows that it has been laid out.
  await waitFor('the picture', async () => ((await rowAt(9).boundingBox())?.height ?? 0) > 300);
  // A timeout set within a frame callback runs after that frame, so a correction of the scroll
  // position made in it counts in the measurement.
  await app.page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))));
  const placeAfter = await rowAt(10).boundingBox();
  assert.ok(placeBefore && placeAfter && Math.abs(placeAfter.y - placeBefore.y) < 2, 'the row has moved');
});

test('a damaged row leaves the rest of its conversation readable', async () => {
  await open('damaged');
  await rowAt(0).getByText('This message could not be displayed.').waitFor();
  await rowAt(2).getByText('The end').waitFor();
});

test('a reply joined in its middle is one whole bubble, which the list follows until the user scrolls up or selects', async () => {
  const { assistant } = await registerScriptedAgent(app.backend);
  const { id } = await createConversation(app.backend, { assistant: { id: assistant.id } });
  const messages = `/api/conversations/${id}/messages`;
  await app.backend.call('POST', messages, { content: 'slow 100000 4' });
  // Waiting for word500 makes the page join a reply that is well under way. Its beginning must
  // then be fetched and joined with what still streams in.
  await waitFor('the reply to begin', async () =>
    JSON.stringify(await app.backend.call('GET', messages)).includes('word500 '),
  );
  await open(id);

  const reply = app.page.getByTestId('message-text-left');
  const readWords = async () => (await reply.getByText('word0 word1 ').textContent())?.trim().split(' ') ?? [];
  // More than 150 new words fill several lines, so a list that still followed would have moved
  // noticeably.
  async function waitForMoreWords(): Promise<void> {
    const count = (await readWords()).length;
    await waitFor('the reply to grow', async () => (await readWords()).length > count + 150);
  }
  await waitForMoreWords();
  await waitForBottom();

  const toBottom = app.page.getByRole('button', { name: 'Scroll to bottom' });
  const scrollUp = () => app.page.mouse.wheel(0, -200);
  const selectWord = () => scroller().dblclick();
  const findInPage = () => scroller().evaluate((list) => list.scrollBy(0, -200));
  // The wheel, a selection by double click and a scroll from script, with no input before it, must
  // each stop the following and bring up the button.
  for (const leave of [scrollUp, selectWord, findInPage]) {
    await scroller().hover();
    await leave();
    await toBottom.waitFor();
    await waitForMoreWords();
    // Compared without tolerance, since nothing may move while the reply goes on growing below.
    const top = await scroller().evaluate((list) => list.scrollTop);
    await waitForMoreWords();
    assert.equal(await scroller().evaluate((list) => list.scrollTop), top);

    await toBottom.click();
    // A plain click clears the selection that the double click has left, which would otherwise
    // still be there when following is checked again.
    await scroller().click();
    await waitForMoreWords();
    await waitForBottom();
  }

  // WebKit, which is known by what it lacks, does this by itself.
  await app.page.evaluate(() => Object.assign(CSS, { supports: () => false }));
  // A scroll of 200 pixels from script ended the following above; this one of 60 must not, and the
  // list has to return to the bottom.
  await scroller().evaluate((list) => list.scrollBy(0, -60));
  await waitForMoreWords();
  await waitForBottom();
  const words = await readWords();
  // A word lost or doubled where the two parts meet would shift the numbers of all that follow.
  assert.deepEqual(
    words,
    words.map((_, index) => `word${index}`),
  );
});

test('a picture that one looks at stays while a reply pushes its message away', async () => {
  using folder = createTemporaryFolder();
  const files = ['one.png', 'two.png'].map((name) => join(folder.path, name));
  for (const file of files) writeFileSync(file, readSampleDocument('chart.png'));
  const { assistant } = await registerScriptedAgent(app.backend, [], 'Writer');
  const { id } = await createConversation(app.backend, { assistant: { id: assistant.id } });
  await open(id);
  const post = (message: object) => app.backend.call('POST', `/api/conversations/${id}/messages`, message);
  await post({ content: 'say Two charts', files });
  const read = () => app.backend.call<ApiConversation>('GET', `/api/conversations/${id}`);
  // A conversation without `runtime` counts as finished here.
  await waitFor('the end of the turn', async () => !(await read()).runtime?.is_processing);
  await app.page.getByRole('button', { name: 'two.png' }).click();
  const shown = app.page.locator('.ant-image-preview-img');
  await shown.waitFor();
  await post({ content: 'markdown 30 400' });
  // This is the tenth match, so the reply is long by now. The preview must not depend on the row
  // it was opened from staying on screen.
  await app.page.getByText('Read the file once').nth(9).waitFor({ state: 'attached' });
  assert.ok(await shown.isVisible());
});
