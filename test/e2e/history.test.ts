import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { createChat } from '../support/chat.ts';
import { createConversation, listConversations } from '../support/conversations.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { textRow } from '../support/seed.ts';
import { startSeededApplication } from '../support/seeded-application.ts';
import { waitFor } from '../support/wait-for.ts';

const HAYSTACK = [...Array.from({ length: 45 }, (_, index) => `Needle number ${index}`), '100% sure', '100 or so'];
const app = await startSeededApplication([
  ...Array.from({ length: 300 }, (_, index) => ({ id: `chat-${index}` })),
  { id: 'haystack', rows: HAYSTACK.map((text) => textRow(text)) },
]);
const { page, backend, visit } = app;
after(() => app.stop());

const sider = page.locator('.layout-sider');
const row = (id: string) => page.locator(`#c-${id}`);
const button = (name: string) => page.getByRole('button', { name, exact: true });
const waitForMark = (id: string, mark?: string) =>
  row(id)
    .locator(mark ? `[data-mark="${mark}"]` : '> :not([data-mark])')
    .waitFor();
const isListed = async (id: string) => (await listConversations(backend)).items.some((item) => item.id === id);

async function waitForTopRows(...texts: string[]): Promise<void> {
  const read = async () => (await sider.locator('[data-history-row]').allTextContents()).slice(0, texts.length);
  await waitFor(`the rows ${texts}`, async () => String(await read()) === String(texts));
}

async function chooseFromMenu(id: string, item: string): Promise<void> {
  await row(id).click({ button: 'right' });
  await page.getByRole('menuitem', { name: item, exact: true }).click();
}

beforeEach(async () => {
  await page.setViewportSize({ width: 1200, height: 900 });
  await page.evaluate(() => localStorage.clear());
  await visit('/canvas');
  await page.reload();
  await sider.locator('[data-history-row]').first().waitFor();
});

test('a project gathers its conversations, stays folded until one is opened, and is archived whole', async () => {
  const folders = ['garden', 'kitchen'].map((name) => join(app.userDataDir, name));
  const ids: string[] = [];
  for (const [index, name] of ['Roses', 'Soup', 'Tulips'].entries()) {
    const workspace = folders[index % 2] ?? '';
    mkdirSync(workspace, { recursive: true });
    ids.push((await createConversation(backend, { name, extra: { workspace, custom_workspace: true } })).id);
  }
  await page.evaluate(() => localStorage.clear());
  await page.reload();
  await waitForTopRows('Teams', 'Projects', 'garden', 'Tulips', 'Roses', 'kitchen', 'Soup', 'Conversations', 'chat-0');

  await button('garden').click();
  await button('Projects').click();
  await page.reload();
  await waitForTopRows('Teams', 'Projects', 'Conversations');
  await visit(`/conversation/${ids[0]}`);
  await waitForTopRows('Teams', 'Projects', 'garden', 'Tulips', 'Roses');

  await button('Project actions').first().click();
  await page.getByRole('menuitem').click();
  await page.getByText('Its 2 conversation(s) will be archived too').waitFor();
  await button('Archive project').click();
  await waitForTopRows('Teams', 'Projects', 'kitchen', 'Soup', 'Conversations');
  await backend.call('DELETE', `/api/conversations/${ids[1]}`);
  await waitForTopRows('Teams', 'Conversations', 'chat-0');
});

test('the first drag among pinned conversations lands where it was dropped, and is kept', async () => {
  for (const id of ['chat-2', 'chat-1', 'chat-0']) {
    await chooseFromMenu(id, 'Pin');
    await waitForTopRows('Pinned', id);
  }
  const [from, to] = [await row('chat-0').boundingBox(), await row('chat-1').boundingBox()];
  assert.ok(from && to);
  await page.mouse.move(from.x + 26, from.y + 16);
  await page.mouse.down();
  await page.mouse.move(to.x + 26, to.y + 20, { steps: 8 });
  await page.mouse.up();
  await waitFor(
    'the order to be stored',
    async () => (await listConversations(backend)).items.filter(({ extra }) => extra.sortOrder).length === 3,
  );
  await page.reload();
  await waitForTopRows('Pinned', 'chat-1', 'chat-0', 'chat-2', 'Teams', 'Conversations');

  await chooseFromMenu('chat-0', 'Unpin');
  await waitForTopRows('Pinned', 'chat-1', 'chat-2', 'Teams', 'Conversations');
});

test('the keyboard reaches the last of many rows and renames it, and Tab leaves the list at once', async () => {
  await button('Scheduled Tasks').focus();
  for (const key of ['Tab', 'End']) await page.keyboard.press(key);
  await row('haystack').locator(':focus').waitFor();
  assert.ok((await sider.locator('[data-history-row]').count()) < 60);
  for (const key of ['ArrowUp', 'Tab', 'Tab']) await page.keyboard.press(key);
  assert.equal(await sider.locator('[data-history-row] :focus').count(), 0);

  for (const key of ['Shift+Tab', 'Enter']) await page.keyboard.press(key);
  await page.locator('[role="menuitem"]:focus').waitFor();
  for (const item of ['Mark as unread', 'Rename']) {
    await page.keyboard.press('ArrowDown');
    await page.locator('[role="menuitem"]:focus', { hasText: item }).waitFor();
  }
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').locator('input:focus').fill('  ');
  assert.ok(await button('Save').isDisabled());
  await page.keyboard.type('Better name ');
  await page.keyboard.press('Enter');
  await page.getByText('Renamed successfully').waitFor();
  assert.equal((await backend.call<{ name: string }>('GET', '/api/conversations/chat-299')).name, 'Better name');
  // The key that chose from the menu must not open it again.
  await row('chat-299').locator('[aria-haspopup="menu"][aria-expanded="false"]:focus').waitFor();
});

test('a conversation that is opened by its address is scrolled into view', async () => {
  await visit('/conversation/chat-200');
  await page.reload();
  await row('chat-200').locator('[aria-current="page"]').waitFor();
});

test('one conversation is archived from its menu, and several in batch mode', async () => {
  await chooseFromMenu('chat-3', 'Archive');
  await row('chat-3').waitFor({ state: 'detached' });
  await button('Batch Manage').click();
  for (const id of ['chat-4', 'chat-5']) await row(id).click();
  await button('Batch archive').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Batch archive' }).click();
  await page.getByText('Archived 2 topics').waitFor();
  await button('Batch Manage').waitFor();
  assert.deepEqual(await Promise.all(['chat-3', 'chat-4', 'chat-5', 'chat-6'].map(isListed)), [
    false,
    false,
    false,
    true,
  ]);
});

test('unseen turns spin or wait, then show unread and notify once each', async () => {
  const { assistant } = await registerScriptedAgent(backend);
  const socket = await backend.openSocket();
  const open = async (name: string) =>
    createChat(backend, socket, await createConversation(backend, { name, assistant: { id: assistant.id } }));
  const [busy, asking, watched] = [await open('Busy'), await open('Asking'), await open('Watched')];
  const countNotifications = () => app.getOutput().match(/\[Notification\] (show|Skipped: main)/g)?.length ?? 0;
  await row(watched.id).click();

  const turn = await busy.send('wait');
  await asking.send('write note.txt hello');
  await waitForMark(busy.id, 'generating');
  await waitForMark(asking.id, 'waiting');
  await page.locator('[aria-live]').getByText('Asking: Waiting for your answer').waitFor();
  // Folded, the list still tells of the one that waits for the person.
  const heading = sider.getByRole('button', { name: /^Conversations/ });
  await heading.click();
  await heading.getByRole('img', { name: 'Waiting for your answer' }).waitFor();
  await heading.click();
  await waitFor('the request to be told', () => countNotifications() === 1);
  await page.reload();
  await waitForMark(busy.id, 'generating');
  await waitForMark(asking.id, 'waiting');
  await asking.confirm(await asking.waitForRequest(), 'allow');
  await busy.call('POST', '/cancel', { turn_id: turn.turn_id });
  await watched.talk('say hello');
  await waitForMark(busy.id, 'unread');
  await waitForMark(asking.id, 'unread');
  await waitFor('three ends and one request', () => countNotifications() === 4);
  await waitForMark(watched.id);

  await row(busy.id).click();
  await waitForMark(busy.id);
  await waitForMark(asking.id, 'unread');
});

test('the search pages through all hits, takes its keyword literally, and opens the conversation', async () => {
  const pages: (string | null)[] = [];
  page.on('request', (request) => {
    const url = new URL(request.url());
    if (url.searchParams.get('keyword') === 'needle' && request.method() === 'GET')
      pages.push(url.searchParams.get('page'));
  });
  const dialog = page.getByRole('dialog');
  const hits = dialog.locator('button:has(mark)');
  await page.keyboard.press('Control+Shift+F');
  await dialog.locator('input:focus').fill('needle');
  for (const last of [19, 39, 44]) await hits.nth(last).scrollIntoViewIfNeeded();
  assert.deepEqual(pages, ['0', '1', '2']);
  assert.equal(new Set(await hits.allTextContents()).size, 45);

  await dialog.getByRole('textbox').fill('100%');
  await hits.filter({ hasText: '100% sure' }).waitFor();
  assert.equal(await dialog.getByText('haystack').count(), 1);
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await page.waitForURL(/#\/conversation\/haystack$/);

  await button('Search messages').click();
  await dialog.locator('input:focus').waitFor();
  // The rest of a double click, which lands beside the dialog.
  for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 });
  await dialog.locator('input:focus').waitFor();
  await button('needle').click();
  await hits.nth(19).waitFor();
});
