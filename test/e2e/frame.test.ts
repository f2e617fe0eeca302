import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { startApplication } from '../support/application.ts';
import { createConversation } from '../support/conversations.ts';
import { holdRequests } from '../support/hold-requests.ts';
import { PAGES } from '../support/route-table.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const app = await startApplication();
const { page, visit, currentRoute } = app;
after(() => app.stop());

const button = (name: string) => page.locator('header, aside').getByRole('button', { name, exact: true });
const waitForRoute = (route: string) => waitFor(`the route ${route}`, () => currentRoute() === route);

function waitForSiderWidth(widthPx: number) {
  return waitFor(`a sider of ${widthPx} px`, async () => {
    const box = await page.locator('.layout-sider').boundingBox();
    return box && Math.abs(box.width - widthPx) < 2;
  });
}

async function dragSider(deltaX: number): Promise<void> {
  const box = await page.locator('.layout-sider > [role="separator"]').boundingBox();
  assert.ok(box);
  const [x, y] = [box.x + box.width / 2, box.y + 100];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + deltaX, y, { steps: 4 });
  await page.mouse.up();
}

beforeEach(async () => {
  await page.setViewportSize({ width: 1200, height: 800 });
  await app.backend.call('PUT', '/api/settings/client', { language: 'en-US', 'theme.activeId': 'light' });
  await page.evaluate(() => localStorage.clear());
  await visit('/guid');
  await page.reload();
  await button('New Chat').waitFor();
});

test('every page of the route table opens', async () => {
  for (const pattern of Object.keys(PAGES)) {
    // A page may leave the address of a record that does not exist.
    await visit(pattern.replace(/:\w+/, 'unknown'));
    await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))));
    await page.locator('main > :not([role="status"])').first().waitFor();
    assert.equal(await page.locator('main > [role="alert"]').count(), 0, pattern);
    if (!pattern.includes(':')) assert.equal(currentRoute(), pattern);
  }
});

test('former and unknown addresses lead on', async () => {
  for (const [from, to] of [
    ['/settings', '/settings/account'],
    ['/settings/unknown', '/guid'],
    ['/settings/model?api_key=x', '/settings/commerce'],
    ['/login', '/guid'],
    ['/settings/capabilities?tab=tools', '/settings/tools'],
    ['/settings/capabilities', '/settings/skills'],
    ['/settings/agent/abc/repair', '/settings/account'],
    ['/conversation', '/guid'],
  ] as const) {
    await visit(from);
    await waitForRoute(to);
  }
});

test('a page that throws shows the error guard, while the frame and other pages go on', async () => {
  const broken = "export function ScheduledTasksPage() { throw new Error('broken'); }";
  await page.route('**/ScheduledTasksPage-*.js', (route) =>
    route.fulfill({ contentType: 'text/javascript', body: broken }),
  );
  await page.reload();
  await button('Scheduled Tasks').click();
  await page.getByRole('button', { name: 'Reload' }).waitFor();
  await visit('/guid');
  await page.getByTestId('guid-input').waitFor();

  await button('Scheduled Tasks').click();
  await page.unrouteAll();
  await page.getByRole('button', { name: 'Reload' }).click();
  await page.getByText('No scheduled tasks').waitFor();
});

test('back and forward walk the pages, and the settings lead back to the last one', async () => {
  assert.ok(await button('Back').isDisabled());
  await visit('/skills/market?q=x');
  await page.locator('[aria-current="page"]', { hasText: 'Skills' }).waitFor();
  await button('Settings').click();
  await waitForRoute('/settings/account');

  for (const [name, route] of [
    ['Back', '/skills/market?q=x'],
    ['Back', '/guid'],
    ['Forward', '/skills/market?q=x'],
    ['Forward', '/settings/account'],
  ] as const) {
    await button(name).click();
    await waitForRoute(route);
  }
  assert.ok(await button('Forward').isDisabled());
  await page.locator('.orvel-footer-action', { hasText: 'Back to Chat' }).waitFor();
  await page.reload();
  await page.locator('.orvel-footer-action').click();
  await waitForRoute('/skills/market?q=x');
});

test('sider width, theme and language survive a reload, and in Persian the sider still follows the pointer', async () => {
  await dragSider(60);
  await waitForSiderWidth(348);
  await button('Dark').click();
  await waitFor('the theme to be stored', async () => {
    const settings = await app.backend.call<Record<string, unknown>>('GET', '/api/settings/client');
    return settings['theme.activeId'] === 'dark';
  });
  await app.backend.call('PATCH', '/api/settings', { language: 'fa-IR' });
  await page.locator('html[dir="rtl"]').waitFor();

  await page.reload();
  await page.locator('html[dir="rtl"][lang="fa-IR"][data-theme="dark"] .layout-sider').waitFor();
  await waitForSiderWidth(348);
  await dragSider(-40);
  await waitForSiderWidth(388);
});

test('quick presses of Ctrl+Tab all count, and behind a dialog the keys of the window do nothing', async () => {
  const names = ['A', 'B', 'C', 'D', 'E', 'F'];
  const chats = [];
  for (const name of names) chats.push(await createConversation(app.backend, { name: `Chat ${name}` }));
  await page.locator('aside').getByText('Chat F').waitFor();
  const routes = chats.map(({ id }) => `/conversation/${id}`).reverse();
  await visit(routes[0] ?? '');
  await page.getByRole('heading', { name: 'Chat F' }).waitFor({ state: 'attached' });
  for (let press = 0; press < 4; press += 1) await page.keyboard.press('Control+Tab');
  await waitForRoute(routes[4] ?? '');

  await visit('/settings/appearance');
  await page.getByRole('button', { name: 'Add Theme' }).click();
  await page.getByRole('dialog').getByLabel('CSS Code').fill('h1 { color: red }');
  await page.keyboard.press('Control+t');
  await page.waitForTimeout(200);
  assert.equal(currentRoute(), '/settings/appearance');
  // With words in it, the dialog would ask before the next page.
  await page.getByRole('dialog').getByLabel('CSS Code').fill('');
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('a sider dragged shut comes back at its former width', async () => {
  await dragSider(-150);
  await waitForSiderWidth(0);
  await page.keyboard.press('ControlOrMeta+b');
  await waitForSiderWidth(288);
});

test('in a narrow window the sider lies over the page, closes behind a choice, and is back in a wide one', async () => {
  await page.setViewportSize({ width: 360, height: 640 });
  await waitForSiderWidth(0);
  await button('Expand More').click();
  await waitForSiderWidth(260);
  await button('Assistants').click();
  await waitForRoute('/assistants');
  await waitForSiderWidth(0);
  await page.setViewportSize({ width: 1200, height: 800 });
  await waitForSiderWidth(288);
});

test('a tray command that arrives before the frame is drawn is obeyed', async () => {
  const release = await holdRequests(page, '**/api/settings/client');
  await visit('/canvas');
  await page.reload();
  await page.evaluate(() => dispatchEvent(new CustomEvent('tray:navigate-to-guid')));
  release();
  await waitForRoute('/guid');
  await page.unrouteAll();
});

test("without a native dialog, the page's own picks a folder and files", {
  skip: process.platform !== 'linux',
}, async () => {
  using folder = createTemporaryFolder();
  mkdirSync(join(folder.path, 'project'));
  for (const name of ['one.txt', 'two.txt']) writeFileSync(join(folder.path, 'project', name), name);
  const picker = page.getByRole('dialog');
  const press = (name: string) => picker.getByRole('button', { name, exact: true }).click();

  await page.getByTestId('guid-workspace-picker').click();
  await page.getByRole('menuitem', { name: 'Choose a different folder' }).click();
  await press('Up');
  await picker.getByRole('button', { name: basename(homedir()), exact: true }).waitFor();
  await picker.getByRole('textbox').fill(folder.path);
  await press('Go');
  await press('project');
  await picker.getByText('No folders inside').waitFor();
  await press('Confirm');
  await page.getByTestId('guid-workspace-picker').filter({ hasText: 'project' }).waitFor();

  await page.getByTestId('guid-add-menu').click();
  await page.getByRole('menuitem', { name: 'Add files' }).click();
  for (const name of ['one.txt', 'two.txt', 'Confirm']) await press(name);
  for (const name of ['one.txt', 'two.txt']) await page.locator('main').getByText(name).waitFor();
});

test('the theme "system" follows the colour scheme while the window is open', async () => {
  await app.backend.call('PUT', '/api/settings/client', { 'theme.activeId': 'system' });
  await page.reload();
  await button('Dark').waitFor();
  for (const colorScheme of ['dark', 'light'] as const) {
    await page.emulateMedia({ colorScheme });
    await page.locator(`html[data-theme="${colorScheme}"]`).waitFor();
  }
});

test('the appearance page shows a zoom that was set with the keyboard', async () => {
  await visit('/settings/appearance');
  await page.getByText('95%').waitFor();
  await page.keyboard.press('ControlOrMeta+=');
  await page.getByText('100%').waitFor();
  await page.keyboard.press('ControlOrMeta+0');
  await page.getByText('95%').waitFor();
});
