import assert from 'node:assert/strict';
import { basename } from 'node:path';
import { after, test } from 'node:test';
import type { MemoryEntry } from '../../src/common/records/memory.ts';
import { doubleClickFirst } from '../support/double-click.ts';
import { holdRequests } from '../support/hold-requests.ts';
import { openProject } from '../support/projects.ts';
import { textRow } from '../support/seed.ts';
import { startSeededApplication } from '../support/seeded-application.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const ids = Array.from({ length: 18 }, (_, index) => `chat-${index}`);
const app = await startSeededApplication(ids.map((id) => ({ id, rows: [textRow(`Words of ${id}`)] })));
const { page } = app;
after(() => app.stop());
await page.setViewportSize({ width: 1200, height: 900 });

const main = page.locator('main');
const dialog = page.getByRole('dialog');
const rows = main.getByRole('listitem');
const button = (name: string, scope = main) => scope.getByRole('button', { name, exact: true });
const answer = (data: unknown) => ({ json: { success: true, data } });

const filesNote = dialog.getByText(/Files kept with a chat.* are deleted too/);

async function confirm(name: string): Promise<void> {
  await button(name, dialog).click();
  await dialog.waitFor({ state: 'detached' });
}

test('an archived chat comes back with its messages, and a batch deletes only what was seen', async () => {
  await Promise.all(ids.map((id) => app.backend.call('POST', `/api/sidebar/conversation/${id}/archive`)));
  await app.visit('/settings/system');
  await button('Archived conversations', page.locator('aside')).click();
  await button('Load more').click();
  await main.getByText('15 chats').waitFor();

  const name = /chat-\d+/.exec(await rows.first().innerText())?.[0] ?? '';
  await doubleClickFirst(button('Unarchive'));
  await main.getByText('5 chats', { exact: true }).waitFor();
  await button('Batch manage').click();
  await main.getByLabel('Select all').check();
  await rows.first().click();
  await main.getByText('4 selected').waitFor();
  await button('Batch delete').click();
  await filesNote.waitFor();
  await confirm('Batch delete');
  const left = await app.backend.call<{ items: unknown[] }>('GET', '/api/sidebar/items?scope=chats&archived=true');
  assert.equal(left.items.length, 13);

  await page.getByText('Back to Chat').click();
  await page.locator('aside').getByText(name, { exact: true }).click();
  await main.getByText(`Words of ${name}`).waitFor();
});

test('a batch leaves alone what another window has archived since, and takes what is gone for deleted', async () => {
  using folder = createTemporaryFolder();
  const open = async () => (await openProject(app.backend, folder.path)).conversationId;
  const [listed, gone, later] = [await open(), await open(), await open()];
  const archive = (id: string) => app.backend.call('POST', `/api/sidebar/conversation/${id}/archive`);
  await Promise.all([listed, gone].map(archive));
  await app.visit('/settings/archived');
  const project = main.getByRole('region', { name: basename(folder.path) });
  await project.getByText('2 chats').waitFor();

  await app.backend.call('DELETE', `/api/sidebar/archived/conversation/${gone}`);
  await archive(later);
  await button('Batch manage').click();
  await project.getByRole('checkbox').first().check();
  await button('Batch delete').click();
  await dialog.getByText('2 selected archived items').waitFor();
  assert.equal(await filesNote.count(), 0);
  await confirm('Batch delete');
  await project.getByText('1 chat').waitFor();
  await app.backend.call('GET', `/api/conversations/${later}`);
  await assert.rejects(app.backend.call('GET', `/api/conversations/${listed}`));
});

test('whoever deletes an archived chat reads which task goes on with its files, also after a hurried Enter', async () => {
  await app.visit('/settings/archived');
  const row = rows.filter({ hasText: /chat-\d+/ }).first();
  const readId = async () => /chat-\d+/.exec(await row.innerText())?.[0];
  const conversation_id = await readId();
  const schedule = { kind: 'cron', expr: '' };
  await app.backend.call('POST', '/api/cron/jobs', { name: 'Prices', conversation_id, prompt: 'Go on', schedule });
  await button('Delete', row).press('Enter');
  await dialog.getByText(/need these files: Prices/).waitFor();
  await dialog.locator('button:focus').press('Enter');
  await dialog.waitFor({ state: 'detached' });
  assert.equal(await readId(), conversation_id);
});

test('an archive that cannot be read says so, and is not called empty', async () => {
  await page.route('**/api/sidebar?*', (route) => route.abort());
  await app.visit('/settings/archived');
  await page.reload();
  await main.getByRole('alert').waitFor();
  await page.unrouteAll();
  await button('Retry').click();
  await rows.first().waitFor();
});

test('a memory is added, edited and cleared', async () => {
  const listMemories = () => app.backend.call<MemoryEntry[]>('GET', '/api/memory');
  await button('Memory', page.locator('aside')).click();
  // The second click leaves the keyboard to the field that the first one has opened.
  await button('Add memory').dblclick();
  const text = dialog.getByRole('textbox');
  await text.waitFor();
  // Of a text that is too long, nothing is cut off unseen.
  await app.page.keyboard.insertText(`${'x'.repeat(2_000)} the end`);
  assert.match(await text.inputValue(), /the end$/);
  await dialog.getByRole('button', { name: 'Save', disabled: true }).waitFor();
  await text.fill('Always answer in French');
  const release = await holdRequests(app.page, '**/api/memory');
  await dialog.getByRole('button', { name: 'Save' }).click();
  await dialog.locator('form[inert]').waitFor();
  release();
  await dialog.waitFor({ state: 'detached' });
  await app.page.unroute('**/api/memory');
  // What another window writes meanwhile is not undone.
  const [{ id } = { id: '' }] = await listMemories();
  await app.backend.call('PUT', `/api/memory/${id}`, { category: 'fact', content: 'Always answer in Dutch' });
  await main.getByText('Always answer in Dutch').waitFor();
  await button('Edit memory').click();
  await dialog.getByLabel('Rule').check();
  await confirm('Save');
  assert.partialDeepStrictEqual(await listMemories(), [{ category: 'rule', content: 'Always answer in Dutch' }]);

  await button('Clear all').click();
  // The rest of a double click, where the question's button has come to lie under the pointer.
  await button('Clear all', dialog).hover();
  for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 });
  await confirm('Clear all');
  await main.getByText('No memories saved yet').waitFor();
});

test("an extension's theme outlives a reload, and its settings page stands in a sandbox", async () => {
  const theme = { id: 'ext-moss', name: 'Moss', appearance: 'dark' };
  const url = 'about:blank';
  await page.route('**/api/extensions/themes', (route) => route.fulfill(answer([theme])));
  await page.route('**/api/extensions/settings-tabs', (route) =>
    route.fulfill(answer([{ id: 'moss', label: 'Moss garden', url }])),
  );
  await app.visit('/settings/appearance');
  await page.reload();
  await button('Moss').click();
  await page.getByText(/Moss.*applied|applied.*Moss/i).waitFor();
  await page.reload();
  await waitFor('the theme', async () => (await button('Moss').getAttribute('aria-pressed')) === 'true');
  assert.equal(await page.locator('html').getAttribute('data-theme'), 'dark');

  await button('Moss garden', page.locator('aside')).click();
  assert.equal(await main.locator('iframe').getAttribute('sandbox'), 'allow-scripts allow-forms');
});
