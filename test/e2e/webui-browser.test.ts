import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { pipeline } from 'node:stream';
import { after, test } from 'node:test';
import type { BrowserContextOptions, Page, Route, WebSocketRoute } from 'playwright-core';
import { readSpeechConfig, SPEECH_SETTING } from '../../src/common/records/speech.ts';
import { createConversation } from '../support/conversations.ts';
import { readSampleDocument } from '../support/preview-page.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';
import { LAN_HOST, PHONE, startHeadless, startVisitorBrowser, submitLogin } from '../support/webui.ts';

const [server, browser] = await Promise.all([startHeadless(), startVisitorBrowser()]);
after(() => Promise.all([browser.stop(), server.stop()]));
const { backend } = server;
// Last used on the desktop, and of no use here: each first page below must be one that works.
await backend.call('PUT', '/api/settings/client', { 'guid.lastAssistantId': 'image-studio' });

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
const visit = (page: Page, route: string) => page.evaluate((hash) => location.assign(hash), `#${route}`);
const readSettings = () => backend.call<Record<string, unknown>>('GET', '/api/settings/client');

async function openSignedIn(options?: BrowserContextOptions): Promise<Page> {
  const page = await browser.open(server.lanUrl, options);
  await submitLogin(page, server.password);
  await page.getByTestId('guid-input').waitFor();
  return page;
}

test('the login page says what is wrong, keeps choices without a server, and remembers only the name', async () => {
  await using page = await browser.open(`${server.lanUrl}/login`);
  const waitForNotice = (text: string) => page.getByRole('alert').filter({ hasText: text }).waitFor();
  await submitLogin(page, 'anything', '  ');
  await waitForNotice('Please enter username and password');
  await submitLogin(page, 'wrong');
  await waitForNotice('Invalid username or password');
  await page.locator('[name=password]:focus').waitFor();
  assert.equal(await page.locator('[name=password]').inputValue(), '');
  await button(page, 'Forgot password?').click();
  await waitForNotice('Please contact your administrator');

  await page.getByLabel('Remember account').check();
  await submitLogin(page, server.password, ' admin ');
  await page.getByTestId('guid-input').waitFor();
  assert.ok(!(await page.evaluate(() => JSON.stringify(localStorage) + document.cookie)).includes(server.password));
  assert.ok((await page.context().cookies()).every(({ httpOnly, expires }) => httpOnly && expires > 0));

  await page.keyboard.press('Control+Shift+L');
  assert.equal(await page.locator('[name=username]').inputValue(), 'admin');
  await button(page, 'Switch to dark theme').click();
  await page.getByLabel('Change language').click();
  await page.getByTitle('Deutsch').click();
  await page.locator('html[lang=de-DE][data-theme=dark]').waitFor();
  assert.equal(await page.getByRole('alert').count(), 0);
});

test('a session that ends elsewhere leads the page to the login, and a new one brings it back', async () => {
  await using page = await openSignedIn();
  assert.ok(await page.evaluate(async () => (await fetch('/logout', { method: 'POST' })).ok));
  await submitLogin(page, server.password);
  await page.getByTestId('guid-input').waitFor();
  const { assistant } = await registerScriptedAgent(backend, [], 'Elsewhere');
  await backend.call('POST', '/api/conversations', { name: 'Heard at once', assistant: { id: assistant.id } });
  await page.locator('aside').getByText('Heard at once').waitFor();
});

test('a session that ends takes its dialogs along, and the next one begins on its page', async () => {
  await using page = await openSignedIn();
  await visit(page, '/settings/commerce?add');
  await page.getByLabel('API Key').waitFor();
  await button(page, 'Report Issue').dispatchEvent('click');
  await page.getByLabel('Description').waitFor();
  assert.ok(await page.evaluate(async () => (await fetch('/logout', { method: 'POST' })).ok));
  await page.getByText('Your session has expired').waitFor();
  assert.equal(await page.getByRole('dialog').count(), 0);
  await submitLogin(page, server.password);
  await page.waitForURL(/#\/settings\/commerce/);
});

test('a question that is open when a session ends does not stand above the login', async () => {
  await using page = await openSignedIn();
  await backend.call('POST', '/api/memory', { category: 'rule', content: 'Be brief' });
  await visit(page, '/settings/memory');
  await button(page, 'Clear all').click();
  await page.getByRole('dialog').waitFor();
  assert.ok(await page.evaluate(async () => (await fetch('/logout', { method: 'POST' })).ok));
  await page.getByText('Your session has expired').waitFor();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('a page under another port, whose sockets and changes the old sign-in cannot make, asks for a new one', async () => {
  await using page = await openSignedIn();
  const moved = createServer((client) => {
    const behind = connect(Number(new URL(server.url).port), '127.0.0.1');
    pipeline(client, behind, client, () => {});
  }).listen(0, '127.0.0.1');
  try {
    await once(moved, 'listening');
    // A refused socket leads to the sign-in too, but only when it is refused after the check of the user.
    await page.routeWebSocket('**/ws', () => {});
    await page.goto(`http://${LAN_HOST}:${Object(moved.address()).port}`);
    await submitLogin(page, server.password);
    await page.getByTestId('guid-input').waitFor();
    assert.ok(await page.evaluate(async () => (await fetch('/api/auth/refresh', { method: 'POST' })).ok));
  } finally {
    moved.close();
  }
});

test('a page whose proxy passes no sockets says what is wrong, and catches up once they come through', async () => {
  let passesSockets = false;
  const proxy = createServer((client) => {
    const behind = connect(Number(new URL(server.url).port), '127.0.0.1');
    const refuse = (data: Buffer) => !passesSockets && /^upgrade: websocket/im.test(String(data)) && client.destroy();
    client.on('data', refuse);
    pipeline(client, behind, client, () => {});
  }).listen(0, '127.0.0.1');
  try {
    await once(proxy, 'listening');
    await using page = await browser.open(`http://${LAN_HOST}:${Object(proxy.address()).port}`);
    await submitLogin(page, server.password);
    await page.getByTestId('guid-input').waitFor();
    const message = page.getByText("News from Orvel Rure doesn't reach this page");
    await message.waitFor();
    assert.equal(await page.getByText("can't be reached").count(), 0);
    const { assistant } = await registerScriptedAgent(backend, [], 'Unheard');
    await backend.call('POST', '/api/conversations', { name: 'Made unheard', assistant: { id: assistant.id } });
    passesSockets = true;
    await page.locator('aside').getByText('Made unheard').waitFor();
    await message.waitFor({ state: 'detached' });
  } finally {
    proxy.close();
  }
});

test('what was written in a tab that was closed waits for the next one, until the sign-out', async () => {
  const { assistant } = await registerScriptedAgent(backend, [], 'Waiting');
  const { id } = await createConversation(backend, { name: 'Waiting', assistant: { id: assistant.id } });
  await using page = await openSignedIn();
  const write = async (tab: Page) => {
    await visit(tab, `/conversation/${id}`);
    const text = tab.locator('[data-testid$="-sendbox"] textarea').first();
    await text.waitFor();
    return text;
  };
  const text = await write(page);
  await text.fill('For later');
  await text.press('ControlOrMeta+Enter');
  await page.getByRole('region', { name: 'Draft box' }).getByText('For later').waitFor();
  await text.fill('Half a mess');
  const opened = page.context().waitForEvent('page');
  await page.evaluate(() => void open('about:blank', '_blank', 'noopener'));
  const next = await opened;
  await page.goto('about:blank');

  await next.goto(server.lanUrl);
  await next.getByTestId('guid-input').waitFor();
  const again = await write(next);
  assert.equal(await again.inputValue(), 'Half a mess');
  await next.getByRole('region', { name: 'Draft box' }).getByText('For later').waitFor();
  assert.equal(await next.getByRole('button', { name: 'Toggle send mode' }).getAttribute('aria-pressed'), 'false');
  const left = await next.evaluate(() => Object.keys(localStorage).filter((key) => key.includes('session.tab')));
  assert.deepEqual(left, []);
});

test('the newest words of a duplicated tab wait for the next one, too', async () => {
  await using page = await openSignedIn();
  const textOf = (tab: Page) => tab.getByTestId('guid-input');
  await textOf(page).fill('Before');
  await page.waitForFunction(() => sessionStorage.getItem('orvel.drafts')?.includes('Before'));
  async function openFrom(tab: Page, features: string): Promise<Page> {
    const opened = page.context().waitForEvent('page');
    await tab.evaluate((list) => void open(location.href, '_blank', list), features);
    return opened;
  }
  // As a browser does for "Duplicate", this copies the storage of the session.
  const duplicate = await openFrom(page, '');
  await textOf(duplicate).waitFor();
  assert.equal(await textOf(duplicate).inputValue(), 'Before');

  await textOf(page).fill('Before and after');
  await page.goto('about:blank');
  // It comes to the front.
  await duplicate.evaluate(() => void document.dispatchEvent(new Event('visibilitychange')));
  const next = await openFrom(duplicate, 'noopener');
  await textOf(next).waitFor();
  assert.equal(await textOf(next).inputValue(), 'Before and after');
});

test('a browser asks before a half-written assistant goes with its page', async () => {
  await using page = await openSignedIn();
  await visit(page, '/assistants');
  await button(page, 'Create Assistant').click();
  await page.getByRole('menuitem', { name: 'Create manually' }).click();
  const name = page.getByPlaceholder('Enter a name for this agent');
  await name.fill('Half a name');
  const asked = page.waitForEvent('dialog');
  void page.reload().catch(() => {});
  const dialog = await asked;
  assert.equal(dialog.type(), 'beforeunload');
  await dialog.dismiss();
  assert.equal(await name.inputValue(), 'Half a name');
});

test('a page hears each thing once, though it has two sockets', async () => {
  await using page = await browser.open('about:blank');
  const sockets: string[][] = [];
  page.on('websocket', (socket) => {
    const frames: string[] = [];
    sockets.push(frames);
    socket.on('framereceived', ({ payload }) => void frames.push(String(payload)));
  });
  await page.goto(server.lanUrl);
  await submitLogin(page, server.password);
  const { assistant } = await registerScriptedAgent(backend, [], 'Once');
  await page.getByTestId('guid-input').waitFor();
  const countHeard = (text: string) =>
    sockets.map((frames) => frames.filter((frame) => frame.includes(text)).length).filter((count) => count > 0);
  // Those from before the sign-in were refused, and what is told before the next ones are open comes with the list.
  await waitFor('the sockets to be open', async () => {
    await backend.call('PUT', '/api/settings/client', { 'test.told': Date.now() });
    return countHeard('test.told').length > 0;
  });
  await backend.call('POST', '/api/conversations', { name: 'Told once', assistant: { id: assistant.id } });
  await page.locator('aside').getByText('Told once').waitFor();
  assert.deepEqual(countHeard('Told once'), [1]);
});

test('a touch screen, which has no keys for it, signs out from the settings', async () => {
  await using page = await openSignedIn(PHONE);
  await visit(page, '/settings/webui');
  await button(page, 'Sign out').tap();
  await page.getByRole('dialog').getByRole('button', { name: 'Sign out' }).tap();
  await page.locator('[name=username]').waitFor();
  assert.equal(await page.evaluate(async () => (await fetch('/api/auth/user')).status), 401);
});

test("the user's look arrives with the sign-in and follows other devices, and a new theme joins the stored ones", async (t) => {
  const themes = ['one', 'two'].map((id) => ({ id, name: id, appearance: 'dark', css: ':root { --primary: teal }' }));
  await backend.call('PUT', '/api/settings/client', { 'theme.activeId': 'two', 'theme.userThemes': themes });
  t.after(() => backend.call('PUT', '/api/settings/client', { 'theme.activeId': null }));
  await using page = await openSignedIn();
  await page.locator('html[data-theme=dark]').waitFor();
  await backend.call('PUT', '/api/settings/client', { 'theme.activeId': 'light' });
  await page.locator('html[data-theme=light]').waitFor();

  await visit(page, '/settings/appearance');
  await button(page, 'Add Theme').click();
  await page.getByRole('dialog').getByLabel('Name').fill('Three');
  await page.getByRole('dialog').getByLabel('CSS Code').fill(':root { --primary: navy }');
  await button(page, 'Save').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  assert.equal(Object((await readSettings())['theme.userThemes']).length, 3);
});

test('a theme that hides the window loses its CSS, and a sign-out that would lose words asks first', async (t) => {
  t.after(() => backend.call('PUT', '/api/settings/client', { 'theme.activeId': null }));
  await using page = await openSignedIn();
  for (const css of ['aside { display: none }', 'div { display: none }']) {
    const theme = { id: css, name: 'Dark room', appearance: 'dark', css };
    await backend.call('PUT', '/api/settings/client', { 'theme.activeId': theme.id, 'theme.userThemes': [theme] });
    await page.reload();
    await page.getByText('This theme’s own CSS hid the way to the settings').waitFor();
    await page.locator('aside').getByText('Settings').waitFor();
  }

  await page.getByTestId('guid-input').fill('Half a sentence');
  await page.keyboard.press('Control+Shift+L');
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  assert.equal(await page.getByTestId('guid-input').inputValue(), 'Half a sentence');
  await page.keyboard.press('Control+Shift+L');
  await page
    .getByRole('dialog')
    .getByText(/haven’t saved will be lost/)
    .waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click();
  await page.locator('[name=username]').waitFor();
});

test('a theme that hides the window lets a dialog arrive that is on its way', async (t) => {
  t.after(() => backend.call('PUT', '/api/settings/client', { 'theme.activeId': null }));
  await using page = await openSignedIn();
  await page.addStyleTag({ content: '[class*=ant-zoom], [class*=ant-fade] { animation-duration: 1.5s !important }' });
  await page.getByTestId('guid-input').fill('Half a sentence');
  await page.keyboard.press('Control+Shift+L');
  const theme = { id: 'night', name: 'Night', appearance: 'dark', css: 'div { display: none }' };
  await backend.call('PUT', '/api/settings/client', { 'theme.activeId': theme.id, 'theme.userThemes': [theme] });
  await page.locator('html[data-theme=dark]').waitFor({ state: 'attached' });
  await page.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click();
  await page.locator('[name=username]').waitFor();
});

test('two windows that change different parts of one list or record both win', async () => {
  await using first = await openSignedIn();
  await using second = await openSignedIn();
  const themes = Object(await readSettings())['theme.userThemes'] ?? [];
  for (const [page, name] of [
    [first, 'Of the first window'],
    [second, 'Of the second'],
  ] as const) {
    await visit(page, '/settings/appearance');
    await button(page, 'Add Theme').click();
    await page.getByRole('dialog').getByLabel('Name').fill(name);
    await button(page, 'Save').click();
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  }
  assert.equal(Object((await readSettings())['theme.userThemes']).length, themes.length + 2);

  for (const page of [first, second]) await visit(page, '/settings/system');
  const speech = (page: Page) => page.getByRole('switch', { name: 'Speech to Text' });
  await speech(second).waitFor();
  await speech(first).click();
  await first.getByLabel(/^API Key/).fill('sk-of-the-first-window');
  // Past the eye, with which the key can still be looked at.
  for (const _ of ['field', 'eye']) await first.keyboard.press('Tab');
  const readKey = async () => readSpeechConfig((await readSettings())[SPEECH_SETTING]).openai.api_key;
  await waitFor('the key', readKey);
  await second.getByLabel(/^API Key/).waitFor();
  await speech(second).click();
  await first.getByLabel(/^API Key/).waitFor({ state: 'detached' });
  assert.ok(await readKey());
});

test('on a phone the home page stands still while its placeholder is typed out', async () => {
  const readHeight = async (page: Page) => (await page.getByTestId('guid-input').boundingBox())?.height;
  await using still = await openSignedIn({ ...PHONE, reducedMotion: 'reduce' });
  await using page = await openSignedIn(PHONE);
  await page.getByText(/^S.*\|$/).waitFor();
  assert.equal(await readHeight(page), await readHeight(still));
});

test('on a phone: pick a folder of the server, upload, ask, approve, lose the socket and read on', async () => {
  using folder = createTemporaryFolder();
  const project = join(folder.path, 'made-in-a-shell');
  await registerScriptedAgent(backend);
  await using page = await browser.open('about:blank', PHONE);
  const lines: WebSocketRoute[] = [];
  await page.routeWebSocket('**/ws', (line) => void lines.push(line, line.connectToServer()));
  await page.goto(server.lanUrl);
  await submitLogin(page, server.password);

  const picker = page.getByRole('dialog');
  await page.getByTestId('guid-workspace-picker').tap();
  await page.getByRole('menuitem', { name: 'Choose a different folder' }).tap();
  await picker.getByText('Select a folder on the server').waitFor();
  await waitFor('the first folder', () => button(page, 'Up').isEnabled());
  await picker.getByRole('textbox').fill(project);
  await button(page, 'Go').tap();
  await picker.getByText('Cannot open this directory').waitFor();
  mkdirSync(project);
  await picker.getByRole('textbox').fill(folder.path);
  await button(page, 'Go').tap();
  await button(page, 'made-in-a-shell').tap();
  await picker.getByText('No folders inside').waitFor();
  // The way up keeps the keyboard, and a screen reader says the folder.
  await button(page, 'Up').press('Enter');
  await picker.getByRole('status').getByText(folder.path, { exact: true }).waitFor();
  await picker.locator('button:focus', { hasText: 'Up' }).waitFor();
  await picker.getByRole('textbox').fill(project);
  await button(page, 'Go').tap();
  await picker.getByText('No folders inside').waitFor();
  await button(page, 'Confirm').tap();

  await page.locator('[data-pills]').getByText('More').tap();
  await page.getByText('Scripted', { exact: true }).tap();
  await page.getByTestId('guid-input').fill('write notes.md The-first-line');
  await button(page, 'Send').tap();
  const messages = page.locator('.conversation-messages');
  await messages
    .getByRole('button', { name: /^allow/i })
    .first()
    .tap();
  await waitFor('the file', () => existsSync(join(project, 'notes.md')));
  assert.match(readFileSync(join(project, 'notes.md'), 'utf8'), /The-first-line/);

  const composer = page.locator('[data-testid$="-sendbox"]');
  await button(page, 'More').tap();
  await page
    .locator('input[type=file]')
    .setInputFiles({ name: 'up.txt', mimeType: 'text/plain', buffer: Buffer.from('From the phone') });
  await button(page, 'Remove up.txt').waitFor();
  assert.equal(await composer.getByTestId('mode-selector').count(), 0);
  await page.getByTestId('mobile-action-sheet-permission').tap();
  await page.getByTestId('mobile-action-sheet-option-yolo').tap();
  await page.goBack();
  await page.getByTestId('mobile-action-sheet-model').waitFor({ state: 'detached' });
  await composer.locator('[data-selected-mode="yolo"]').waitFor();
  await composer.locator('textarea').first().fill('slow 60 50');
  await composer.getByRole('button', { name: /^Send/ }).tap();
  await messages.getByText('word2 ').waitFor();
  await Promise.all(lines.splice(0).map((line) => line.close()));
  await messages.getByText(Array.from({ length: 60 }, (_, index) => `word${index}`).join(' ')).waitFor();

  await messages.getByText('TXT: 14 B').waitFor();
  await messages.getByRole('button', { name: 'Preview' }).tap();
  await page.getByRole('tab', { name: /notes\.md/ }).waitFor();
  await page.getByText('The-first-line', { exact: true }).waitFor();
  assert.equal(await page.getByText('Open in system app').count(), 0);
  const address = page.url();
  await page.goBack();
  await messages.getByText('TXT: 14 B').waitFor();
  await page.waitForURL(address);
  await button(page, 'Expand More').tap();
  await page.locator('main[inert]').waitFor();
  await page.goBack();
  await page.locator('main[inert]').waitFor({ state: 'detached' });
  await page.waitForURL(address);
  await page.goBack();
  await page.getByTestId('guid-input').waitFor();
});

test("where a chat's folder is gone, the file dialog leads to those that are there", async () => {
  const folder = createTemporaryFolder();
  const { assistant } = await registerScriptedAgent(backend, [], 'Homeless');
  const extra = { workspace: folder.path };
  const { id } = await createConversation(backend, { name: 'Homeless', assistant: { id: assistant.id }, extra });
  folder.remove();
  await using page = await openSignedIn();
  await visit(page, `/conversation/${id}`);
  await page.locator('[data-testid$="-sendbox"] textarea').first().fill('/open');
  await page.keyboard.press('Enter');
  const picker = page.getByRole('dialog');
  await picker.getByText('Cannot open this directory').waitFor();
  await button(page, 'Up').click();
  await picker.getByRole('status').getByText('/', { exact: true }).waitFor();
});

test('on a phone a waiting agent shows from everywhere, and a document leads to its question and comes back unsaved', async () => {
  using folder = createTemporaryFolder();
  const { assistant } = await registerScriptedAgent(backend, [], 'Asking');
  const extra = { workspace: folder.path };
  const { id } = await createConversation(backend, { name: 'Asks', assistant: { id: assistant.id }, extra });
  writeFiles(folder.path, { 'list.txt': 'Milk' });
  await using page = await openSignedIn(PHONE);
  const send = (content: string) => backend.call('POST', `/api/conversations/${id}/messages`, { content });
  await visit(page, `/conversation/${id}`);
  await send(`say [list.txt](${folder.path}/list.txt)`);
  await button(page, 'list.txt').tap();
  const editor = page.locator('.cm-content');
  await editor.fill('Milk and eggs');

  await send('write other.txt Hello');
  await button(page, 'Waiting for your answer').tap();
  await button(page, 'Allow once').waitFor();
  await visit(page, '/guid');
  await button(page, /^Expand More .Waiting/).waitFor();
  await visit(page, `/conversation/${id}`);
  await editor.getByText('Milk and eggs').waitFor();
  await button(page, 'Waiting for your answer').tap();
  await button(page, 'Allow once').tap();
  await editor.getByText('Milk and eggs').waitFor();
});

test('on a phone: make a team of two, write to a teammate at work, and be asked in full before a task goes', async () => {
  const { assistant } = await registerScriptedAgent(backend, ['--http'], 'Ann');
  await using page = await openSignedIn(PHONE);
  await button(page, 'Expand More').tap();
  await button(page, 'New Team').tap();
  for (let count = 1; count <= 2; count += 1) {
    await button(page, 'Add member').tap();
    await page.getByRole('tooltip').getByRole('button', { name: 'Ann', exact: true }).tap();
  }
  await page.getByPlaceholder('Team name').fill('Pair');
  await button(page, 'Confirm Create').tap();

  // The second one, as only teammates can be interrupted.
  const teammate = page.locator('main').getByRole('region').last();
  const text = teammate.locator('textarea').first();
  await page.getByTestId('team-tab').last().locator('[aria-current]').tap();
  await text.tap();
  await page.keyboard.type('wait');
  // A phone has no other key for a line break.
  await page.keyboard.press('Enter');
  assert.equal(await text.inputValue(), 'wait\n');
  await teammate.getByRole('button', { name: /^Send now/ }).tap();
  await button(page, 'Stop').waitFor();
  await text.tap();
  await text.fill('and then');

  const { id } = await backend.call<{ id: string }>('POST', '/api/cron/jobs', {
    name: 'Short-lived',
    prompt: 'say done',
    schedule: { kind: 'cron', expr: '' },
    agent_config: { assistant_id: assistant.id },
  });
  await visit(page, `/scheduled/${id}`);
  await button(page, 'Delete').tap();
  // Cut off by the edge of the screen, it can't be tapped.
  await page.getByRole('tooltip').getByRole('button', { name: 'Delete' }).tap();
  await page.getByText('Task deleted').waitFor();
});

test('a PDF shows though its frame tells nothing, a phone can save it, and a composer grows where a text area can’t by itself', async () => {
  using folder = createTemporaryFolder();
  writeFiles(folder.path, { 'short.pdf': readSampleDocument('short.pdf') });
  const { assistant } = await registerScriptedAgent(backend, [], 'Other browsers');
  const { id } = await createConversation(backend, {
    name: 'Other browsers',
    assistant: { id: assistant.id },
    extra: { workspace: folder.path },
  });
  await using page = await browser.open('about:blank');
  await page.addInitScript(() => {
    // As Firefox and WebKit have it, each in one of these.
    Object.defineProperty(HTMLIFrameElement.prototype, 'contentDocument', { value: null });
    addEventListener('load', (event) => event.target instanceof HTMLIFrameElement && event.stopPropagation(), true);
    CSS.supports = (name: string) => name !== 'field-sizing';
  });
  await page.goto(server.lanUrl);
  await submitLogin(page, server.password);
  await page.getByTestId('guid-input').waitFor();
  await visit(page, `/conversation/${id}`);
  await page.addStyleTag({ content: 'textarea { field-sizing: fixed !important }' });

  const input = page.locator('[data-testid$="-sendbox"] textarea').first();
  const heightOf = async () => (await input.boundingBox())?.height ?? 0;
  await input.fill('One');
  const lineHeight = await heightOf();
  await input.fill('One\nTwo\nThree');
  assert.equal(await heightOf(), lineHeight * 3);
  await input.fill(`say [short.pdf](${folder.path}/short.pdf)`);
  assert.equal(await heightOf(), lineHeight);
  await input.press('Enter');
  await button(page, 'short.pdf').click();
  await page.getByTestId('preview-panel').getByText('Read-only preview').waitFor();

  await using phone = await openSignedIn(PHONE);
  await visit(phone, `/conversation/${id}`);
  await button(phone, 'short.pdf').tap();
  const saved = phone.waitForEvent('download');
  await button(phone, 'Download').tap();
  assert.equal((await saved).suggestedFilename(), 'short.pdf');
});

test('a browser can install the page, and is offered nothing that only the host could answer', async () => {
  await using page = await openSignedIn();
  const manifest = await (await page.context().newCDPSession(page)).send('Page.getAppManifest');
  assert.match(manifest.data ?? '', /"standalone"/);
  await page.locator('aside').getByText('Skills & Connectors').click();
  await page.getByRole('tab', { name: 'Plugins (Connectors)' }).waitFor();
  assert.equal(await page.getByText(/canvas|market/i).count(), 0);
});

test('the service worker keeps the shell for times without a network, and nothing else', async () => {
  await using page = await browser.open('about:blank');
  let loads = 0;
  page.on('load', () => {
    loads += 1;
  });
  await page.goto(`${server.url}/settings/webui`);
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  await submitLogin(page, server.password);
  await page.getByTestId('guid-input').waitFor();
  assert.equal(loads, 1, 'a worker that begins to serve must leave alone what is being typed');
  await page.reload();
  await page.getByTestId('guid-input').waitFor();

  const staleScript = await page.evaluate(
    () =>
      new Promise((resolve) => {
        const script = Object.assign(document.createElement('script'), { src: '/assets/gone-12345678.js' });
        for (const type of ['load', 'error']) script.addEventListener(type, () => resolve(type));
        document.head.append(script);
      }),
  );
  assert.equal(staleScript, 'error');
  const kept = await page.evaluate(async () =>
    (await (await caches.open('kestui-webui-v2')).keys()).map(({ url }) => url),
  );
  assert.ok(kept.includes(`${server.url}/pwa/icon-512.png`));
  assert.deepEqual(
    kept.filter((url) => /\/api\/|gone-/.test(url)),
    [],
  );

  await page.context().setOffline(true);
  const answer = await page.goto(`${server.url}/never/visited`);
  assert.deepEqual([answer?.status(), answer?.fromServiceWorker()], [200, true]);
});

test('what cannot be fetched closes and says why, keeps the words around it, and opens when it can be', async () => {
  await using page = await openSignedIn();
  await page.getByTestId('guid-input').fill('Half a sentence');
  const search = button(page, 'Search messages');
  const gone = (route: Route) => route.fulfill({ contentType: 'text/html', body: 'The page of a later version' });
  await page.route(/\/assets\/.*js$|index\.html$/, gone);
  await search.click();
  await page.getByText('Orvel Rure has been updated').waitFor();
  await page.unroute(/\/assets\/.*js$|index\.html$/);
  await button(page, 'Reload').click();
  await waitFor('the text', async () => (await page.getByTestId('guid-input').inputValue()) === 'Half a sentence');

  await page.context().setOffline(true);
  await search.click();
  await page.getByText('This could not be loaded').waitFor();
  await page.locator('aside').getByText('Scheduled Tasks').click();
  await button(page, 'Retry').waitFor();
  await page.context().setOffline(false);
  await button(page, 'Retry').click();
  await page.getByRole('heading', { name: 'Scheduled Tasks' }).waitFor();
  await page.goBack();
  assert.equal(await page.getByTestId('guid-input').inputValue(), 'Half a sentence');
  await search.click();
  await page.getByRole('dialog').waitFor();
});

test('an installed page reloads when it is pulled down from its top', async () => {
  await using page = await openSignedIn({ ...PHONE, viewport: { width: 360, height: 400 } });
  await page.addInitScript(() => Object.assign(navigator, { standalone: true }));
  const gestureArrives = page.waitForResponse(/pull-gesture/);
  await page.reload();
  await gestureArrives;
  await page.getByTestId('guid-input').waitFor();

  /** Whether the page begins to load again. */
  const pull = (selector: string, distance: number) =>
    page.locator(selector).evaluate((target, clientY) => {
      let hasReloaded = false;
      const hold = (event: Event) => {
        hasReloaded = true;
        event.preventDefault();
      };
      navigation.addEventListener('navigate', hold);
      for (const [type, y] of Object.entries({ touchstart: 0, touchmove: clientY, touchend: clientY })) {
        const touches = [new Touch({ identifier: 1, target, clientY: y })];
        target.dispatchEvent(new TouchEvent(type, { touches, bubbles: true }));
      }
      navigation.removeEventListener('navigate', hold);
      return hasReloaded;
    }, distance);

  await waitFor('a pull to reload', () => pull('h1', 70));
  assert.deepEqual([await pull('h1', 69), await pull('[data-testid=guid-input]', 100)], [false, false]);
  await page.locator('h1').evaluate((title) => title.scrollIntoView());
  assert.equal(await pull('h1', 100), false);
});

test('under remote access the login page takes the code of its link, and hides it', async () => {
  await using page = await browser.open('about:blank');
  await page.route('**/api/auth/status', (route) => route.fulfill({ json: { remote: true } }));
  await page.goto(`${server.lanUrl}/#/login?pair=00AA11BB22CC33DD`);
  const sent = page.waitForRequest('**/api/remote/pair');
  await button(page, 'Connect').click();
  assert.deepEqual((await sent).postDataJSON(), { code: '00aa11bb22cc33dd' });
  await page.getByText('Unable to connect').waitFor();
  assert.equal(page.url(), `${server.lanUrl}/#/login`);
});

/** A desktop page whose host gives these answers, which `answers` in the page can change. */
async function openWithHost(page: Page, route: string, answers: Record<string, unknown>): Promise<void> {
  await page.addInitScript((given) => {
    let deliver: (message: { value: string }) => void;
    const hostAPI = {
      hasNativeFrame: true,
      on(callback: typeof deliver) {
        deliver = callback;
      },
      async emit(event: string, { id }: { id: string }) {
        const name = event.replace('subscribe-', '');
        deliver({ value: JSON.stringify({ name: `subscribe.callback-${name}${id}`, data: given[name] ?? {} }) });
      },
    };
    Object.assign(window, { hostAPI, answers: given, __backendPort: Number(location.port) });
  }, answers);
  await page.context().request.post(`${server.url}/login`, {
    headers: { origin: server.url },
    data: { username: 'admin', password: server.password },
  });
  await page.goto(`${server.url}/#${route}`);
}

test('with an account, the desktop registers, offers the secure sign-in, and pairs by a code', async () => {
  const user = { id: '7', username: 'Ada' };
  await using page = await browser.open('about:blank');
  await openWithHost(page, '/login', {
    'rezu-account.current': { success: false, commercial: true },
    'rezu-account.register': { success: true },
    'rezu-account.login': { success: false, commercial: true, code: 'browserRequired' },
    'rezu-account.open': { success: true, user },
    'webui.get-status': { running: true, port: 25808, localUrl: 'http://127.0.0.1:25808', adminUsername: '' },
    'webui.create-pairing': { token: '00aa11bb22cc33dd', expires_at_ms: Date.now() },
  });
  await button(page, 'Create your second self').click();
  await page.getByLabel('Confirm password').fill('eight or more');
  await submitLogin(page, 'eight or more', 'Ada');
  await page.getByText('Account created').waitFor();
  await submitLogin(page, 'eight or more', 'Ada');

  const signedIn = { 'rezu-account.current': { success: true, commercial: true, user } };
  await page.evaluate((changes) => Object.assign(Reflect.get(window, 'answers'), changes), signedIn);
  // The window loads anew for an account that it has not seen.
  await page.addInitScript((changes) => Object.assign(Reflect.get(window, 'answers'), changes), signedIn);
  await button(page, 'Continue secure sign-in').click();
  await button(page, 'Remote · Running').click();
  await page.getByText('Ada’s current workspace').waitFor();
  await button(page, 'Create connection code').click();
  assert.equal(await page.getByLabel('Connection code').inputValue(), '00aa11bb22cc33dd');
  assert.equal(await page.getByText('Login Info').count(), 0);
});
