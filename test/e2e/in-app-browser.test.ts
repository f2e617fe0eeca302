/*
 * Works the in-app browser panel of the running application with pointer and keyboard, and checks
 * what the pages in it really received. A small web site runs beside the application; its pages
 * send notes, and a test waits for the note that an action must cause. What a page shows is
 * checked by the colour at a point, written as three digits for red, green and blue, so '001' is
 * blue and '110' is yellow. One application, one site and one home folder serve the tests in turn,
 * while the last two start applications of their own to restart, kill or quit them.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { startApplication } from '../support/application.ts';
import { driveBrowser } from '../support/browser-panel.ts';
import { callHost } from '../support/host-calls.ts';
import { NEEDS_BUS, startPanel, startSessionBus } from '../support/session-bus.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';
import { FORM_ROWS, NOTE_SCRIPT, ROW_HEIGHT, startWebSite } from '../support/web-site.ts';

const home = createTemporaryFolder();
writeFiles(home.path, { 'shop/README.md': 'A shop' });
/**
 * The form takes its title from the hash, so several tabs of the same page can be told apart. The
 * nosy page logs a line shaped like a message to the host, then reports its permissions and
 * whether it can see two names of the application.
 */
const site = await startWebSite({
  '/form': `<body style="margin: 0"><input style="width: 300px" oninput="note(value)"><script>document.title = decodeURIComponent(location.hash.slice(1))</script>`,
  '/code': `<title>Code</title><input autofocus oninput="note('typed ' + value)">`,
  '/nosy': `<title>Nosy</title><script>onload = async () => {
    console.log('__WEBVIEW_HOST_NAVIGATE__ {"url":"file:///etc/passwd"}');
    const asked = await Promise.all(['geolocation', 'microphone', 'clipboard-read'].map((name) => navigator.permissions.query({ name })));
    note(asked.map(({ state }) => state) + ' ' + typeof hostAPI + ' ' + typeof postToView);
  }</script>`,
});
/**
 * With the home folder moved, downloads land in the temporary folder, where the tests can prepare
 * and read them.
 */
const app = await startApplication({ env: { HOME: home.path, XDG_CONFIG_HOME: home.path } });
// Stops the application before the site it talks to and removes the folder last. With finally, a
// step that fails does not keep the later ones from running.
after(() => app.stop().finally(site.stop).finally(home.remove));
const { page } = app;
const browser = await driveBrowser(app);
const { panel, button } = browser;

/** As a person does who sees no effect: a page that has only just come may still change its size under the pointer. */
async function beginWork({ clickRow }: Pick<typeof browser, 'clickRow'>): Promise<void> {
  // Clicks again in each round until the note has come, so one click that goes astray does not
  // fail the test.
  await waitFor('the page to be at work', async () => {
    await clickRow('guard');
    return site.notes.includes('at work');
  });
  await site.takeNote('at work');
}

test('a page that forbids framing takes typed, composed and pasted text, a choice, a file and the wheel', async () => {
  await browser.openFromReply(site.origin, 'Sign in');
  await browser.clickRow('name');
  await page.keyboard.type('Adx');
  await page.keyboard.press('Backspace');
  await site.takeNote('typed Adx');

  // Composing goes through the protocol, because pressing keys does not start an input method. The
  // field holds 'Ad' by now: the composition makes it 'Adに', and the inserted text replaces the
  // composed part, which gives 'Ad日本'.
  const session = await page.context().newCDPSession(page);
  await session.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 });
  await site.takeNote('typed Adに');
  await session.send('Input.insertText', { text: '日本' });
  await site.takeNote('typed Ad日本');

  // End drops the selection after copying; otherwise the paste would replace the text instead of
  // doubling it.
  for (const key of ['Control+A', 'Control+C', 'End']) await page.keyboard.press(key);
  // The copy may reach the clipboard late, so each round pastes again. That can add the text more
  // than once, hence the comparison by prefix.
  await waitFor('the copy to be pasted', async () => {
    await page.keyboard.press('Control+V');
    return site.notes.some((note) => note.startsWith('typed Ad日本Ad日本'));
  });

  await browser.clickRow('select');
  // The choice is hit by its place in the view: 40 pixels from the left and 36 below the upper
  // edge of the sixth row, which starts at 5 * ROW_HEIGHT.
  await browser.clickAt(40, 5 * ROW_HEIGHT + 36);
  await site.takeNote('chose pear');

  writeFiles(home.path, { 'upload.txt': 'from the disk' });
  await session.send('Page.enable');
  // No native file dialog opens while this is on; the protocol reports the chooser instead. The
  // listener has to be in place before the click that opens it.
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true });
  const files = [join(home.path, 'upload.txt')];
  session.once('Page.fileChooserOpened', ({ backendNodeId }) =>
    session.send('DOM.setFileInputFiles', { backendNodeId, files }),
  );
  await browser.clickRow('file');
  await site.takeNote('file from the disk');

  writeFiles(home.path, { 'dropped.txt': 'dropped' });
  const zone = await browser.screen.boundingBox();
  assert.ok(zone);
  // The middle of the file row: its index plus a half, times the row height. The corner of the
  // view is added because drag events count from the corner of the application's page.
  const place = { x: zone.x + 30, y: zone.y + (FORM_ROWS.indexOf('file') + 0.5) * ROW_HEIGHT };
  const data = { items: [], files: [join(home.path, 'dropped.txt')], dragOperationsMask: 1 };
  // A drop counts only where a drag has entered and been accepted, so the three events must come
  // in this order. The mask 1 stands for copying.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, ...place, data });
  }
  await site.takeNote('file dropped');

  await browser.clickRow('confirm');
  // The page's question is answered in a dialog of the panel, and the page gets the answer as the
  // result of its call.
  await panel.getByRole('alertdialog', { name: 'Really?' }).getByRole('button', { name: 'Confirm' }).click();
  await site.takeNote('confirmed true');

  // The name is taken already, so the download must become 'report (1).txt' and leave the older
  // file as it was.
  writeFiles(home.path, { 'Downloads/report.txt': 'An older one' });
  await browser.clickRow('download');
  await page.getByText('report (1).txt').waitFor();
  const read = (name: string) => readFileSync(join(home.path, 'Downloads', name), 'utf8');
  assert.deepEqual([read('report.txt'), read('report (1).txt')], ['An older one', 'The report']);

  // The wheel turns wherever the pointer is, so this has to follow an action inside the view.
  await page.mouse.wheel(0, 5000);
  await site.takeNote('scrolled');
  await browser.waitForColor(100, 100, '001');
});

test('a page that opens with its caret in a field gets what is typed, and not the message to the agent', async () => {
  await browser.openFromReply(`${site.origin}/code`, 'Code');
  // The keys go to whatever has the focus, so typing waits until a textarea of the panel has it.
  // Being attached is enough, as the element need not be visible.
  await panel.locator('textarea:focus').waitFor({ state: 'attached' });
  await page.keyboard.type('4711');
  await site.takeNote('typed 4711');

  // The session had ended while the person was writing the message.
  await browser.view.input.click();
  // The caret is in the message to the agent when the page loads again, and the page must win it
  // back. The other number keeps the earlier note from passing for this one.
  await button('Refresh').click();
  await panel.locator('textarea:focus').waitFor({ state: 'attached' });
  await page.keyboard.type('4712');
  await site.takeNote('typed 4712');

  await button('Refresh').press('Enter');
  await browser.address.click();
  // Nine letters at 50 milliseconds take almost half a second, so the page can finish loading in
  // the middle of the word. Its own field must not pull the caret out of the address.
  await page.keyboard.type('elsewhere', { delay: 50 });
  assert.equal(await browser.address.inputValue(), 'elsewhere');
});

test('what would open a window stays in the view, Back returns, and a tab behind keeps its form', async () => {
  await browser.openFromReply(site.origin, 'Sign in');
  // A tab that has just been opened has nothing to go back to.
  assert.ok(await button('Back').isDisabled());
  await browser.clickRow('menu');
  await site.takeNote('menu');
  // Three ways of opening a window, each of which must load the page in the same tab, with the
  // first page one step back in its history.
  for (const row of ['link', 'popup', 'late popup'] as const) {
    await browser.clickRow(row);
    await browser.waitForTitle('Other');
    assert.equal(await browser.address.inputValue(), `${site.origin}/other`);
    await button('Back').click();
    await browser.waitForTitle('Sign in');
  }

  await browser.clickRow('late popup');
  // The address is being edited while the late popup is still to come. When the page changes, the
  // text of the person must stay.
  await browser.address.fill('half typed');
  await browser.waitForTitle('Other');
  assert.equal(await browser.address.inputValue(), 'half typed');
  await button('Back').click();
  await browser.waitForTitle('Sign in');

  await browser.clickRow('name');
  await page.keyboard.type('kept');
  await site.takeNote('typed kept');
  await browser.openTab(`${site.origin}/nosy`, 'Nosy');
  // Three permissions are denied, and neither name of the application exists in the page.
  await site.takeNote('denied,denied,denied undefined undefined');
  await browser.address.fill('half typed');
  await browser.address.press('Escape');
  // Escape gives up the edit and brings back the address of the page.
  assert.equal(await browser.address.inputValue(), `${site.origin}/nosy`);
  // One note joined is that note itself, so this fails if the page was served a second time.
  assert.equal(site.notes.filter((note) => note.startsWith('served /nosy')).join(), 'served /nosy');

  await browser.tab('Sign in').click();
  // Clicks in the middle of the top row, far to the right of the short text, so the caret lands
  // behind it. A page that had been loaded anew would note '!' alone.
  await browser.clickAt(250, ROW_HEIGHT / 2);
  await page.keyboard.type('!');
  await site.takeNote('typed kept!');
});

test('a page that holds unsaved work is left only when the person agrees', async () => {
  await browser.openFromReply(site.origin, 'Sign in');
  await beginWork(browser);
  const answer = (name: string) => panel.getByRole('alertdialog').getByRole('button', { name }).click();
  await browser.address.fill(`${site.origin}/other`);
  await browser.address.press('Enter');
  await answer('Cancel');
  // After Cancel the address must fall back from the one that was typed to that of the page still
  // shown.
  await waitFor('the address of the page', async () => (await browser.address.inputValue()) === `${site.origin}/`);
  // The refused attempt has not used up the protection: the link raises the question again, and
  // this time it is confirmed.
  await browser.clickRow('link');
  await answer('Confirm');
  await browser.waitForTitle('Other');

  await browser.openTab(site.origin, 'Sign in');
  await beginWork(browser);
  await browser.tab('Other').click();
  // A middle click closes a tab without choosing it first, so the question comes from a page that
  // is behind another one.
  const close = () => browser.tab('Sign in').click({ button: 'middle' });
  await close();
  await answer('Cancel');
  // Cancel leaves the asking tab in front with its page alive, which the typing below confirms.
  await browser.waitForTitle('Sign in');
  await browser.clickRow('name');
  await page.keyboard.type('kept');
  await site.takeNote('typed kept');
  await close();
  await answer('Confirm');
  await browser.waitForTitle('Other');
  // This page holds no unsaved work, so it closes without a question, and with the last tab the
  // panel goes too.
  await page.keyboard.press('Control+w');
  await panel.waitFor({ state: 'detached' });
});

test('two quick presses of Control+W close two pages', async () => {
  await browser.openFromReply(site.origin, 'Sign in');
  await browser.clickRow('name');
  await page.keyboard.type('a');
  await site.takeNote('typed a');
  await browser.openTab(`${site.origin}/other`, 'Other');
  await browser.clickAt(20, 20);
  // There is no wait between the presses. The second one comes while the first page is closing and
  // must still reach the page that follows, or the panel would stay.
  for (const _ of [1, 2]) await page.keyboard.press('Control+w');
  await panel.waitFor({ state: 'detached' });
});

// Runs the same test for a chat without a folder of its own and for one that works in the project
// prepared above.
for (const [place, folder] of [
  ['a chat', undefined],
  ['a chat of a project', join(home.path, 'shop')],
] as const) {
  test(`a form in ${place} outlives a file from the same reply, a folded panel and a look at another chat`, async () => {
    const chat = await browser.openChat({ 'a.txt': 'A', 'b.txt': 'B' }, folder);
    const [title, typed] = [`Form of ${place}`, `typed in ${place}`];
    // The title has spaces, which would break the link in the message. It travels encoded in the
    // hash, and the page decodes it.
    await chat.talk(`say [the site](${site.origin}/form#${encodeURIComponent(title)})`);
    await browser.view.messages.getByRole('link', { name: 'the site' }).last().click();
    await browser.waitForTitle(title);
    await browser.clickAt(30, 10);
    await page.keyboard.type(typed);
    await site.takeNote(typed);

    // From here the form is put behind another tab, folded away with the panel and left for
    // another chat. None of this may load it again.
    await browser.openLink('a.txt');
    await button('Collapse panel').click();
    await panel.waitFor({ state: 'detached' });
    await browser.openFromReply(`${site.origin}/other`, 'Other');
    await app.visit('/guid');
    await app.visit(`/conversation/${chat.id}`);
    await browser.openLink('b.txt');
    await browser.tab(title).click();
    // The field is 300 pixels wide, so a click at 290 puts the caret behind the text. The note
    // then has the old text plus '!', which a reloaded form could not give.
    await browser.clickAt(290, 10);
    await page.keyboard.type('!');
    await site.takeNote(`${typed}!`);
  });
}

test('when the browser of the views is killed the tab says so, and Retry brings the page back', async () => {
  await browser.openFromReply(site.origin, 'Sign in');
  await browser.goTo(`${site.origin}/other`, 'Other');
  // Emptied before the kill, so that 'served /other' can only come from the load that Retry
  // starts.
  site.notes.length = 0;
  // SIGKILL gives the process no chance to tidy up or say goodbye. If no view browser is found,
  // the number is NaN and process.kill throws.
  process.kill(Number(browser.findViewBrowser()?.pid), 'SIGKILL');
  await panel.getByText('The page has stopped running').filter({ visible: true }).waitFor();
  await button('Retry').click();
  await site.takeNote('served /other');
  await browser.goTo(site.origin, 'Sign in');
});

test('an HTML file shows its pictures and styles, also unsaved, and reaches neither the host nor other folders', async () => {
  const square = (color: string) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="50" height="50"><rect width="50" height="50" fill="${color}"/></svg>`;
  // The page tries a style sheet with a query, a picture with an encoded space, a picture above
  // the project, a forged message to the inspector and a call to the backend. The call to nowhere
  // fails on the eighth line of this text, which the expected log entry names, so a line added
  // above it changes that number.
  const html = `<!doctype html><link rel="stylesheet" href="page.css?v=2">${NOTE_SCRIPT(site.origin)}
<img src="../img/a%20b.svg"><img src="../../outside.svg" onerror="note('refused')"><br>
<button id="save" class="primary wide" onclick="note('pressed')">Save</button>
<script>
console.log('__INSPECT_ELEMENT__{"tag":"forged","html":"x"}');
note(typeof hostAPI + ' ' + typeof __runtimePost);
fetch('http://127.0.0.1:${app.readAddresses()?.backendPort}/api/providers').then(({ status }) => status, () => 403).then((status) => note('backend ' + (status >= 400)));
nowhere();
</script>`;
  const project = join(home.path, 'my site');
  // The picture does exist, at the very place where '../../outside.svg' leads from the site
  // folder. Its onerror therefore tells of a refusal and not of an absent file.
  writeFiles(home.path, { 'outside.svg': square('red') });
  writeFiles(project, {
    'site/index.html': html,
    'site/page.css':
      'body { margin: 0; background: #0f0 } button { position: absolute; top: 60px; width: 99px; height: 40px }',
    'img/a b.svg': square('blue'),
  });
  const chat = await browser.openChat({}, project);
  // The project has a space in its name; the pathname of a file URL carries it encoded, so the
  // link in the message stays whole.
  await chat.talk(`say [index.html](${pathToFileURL(chat.path('site/index.html')).pathname})`);
  await browser.openLink('index.html');
  // Blue here is the picture, which sits in the corner because the style sheet takes the margin
  // away. Green at 200, 200 is the background from that sheet.
  await browser.waitForColor(20, 20, '001');
  assert.equal(await browser.readColor(200, 200), '010');
  // 'backend true' means that the request failed or got a status of 400 or more; a fetch that
  // throws is counted as 403.
  for (const note of ['refused', 'undefined undefined', 'backend true']) await site.takeNote(note);
  await waitFor('the error in the log', () =>
    /html_preview_console_error[^}]*line: 8[^}]*'file:\/\/index.html'/.test(app.getOutput()),
  );

  await button('Open split screen').click();
  await browser.editor.click();
  await page.keyboard.press('Control+End');
  // A second body tag hands its attributes to the body that exists, and an inline style beats the
  // sheet. The page turns yellow from text that has not been saved, while the picture must still
  // be found.
  await page.keyboard.insertText('<body style="background: #ff0">');
  await browser.waitForColor(150, 200, '110');
  await browser.waitForColor(20, 20, '001');
  assert.equal(chat.readFile('site/index.html'), html);

  const { composer, input, messages } = browser.view;
  // The forged line was logged when the page loaded, long before anybody used the inspector, and
  // must not have put an element into the message.
  assert.equal(await composer.getByText('forged').count(), 0);
  await button('Inspect element').click();
  // The button reaches from 60 to 100 pixels down, so 30, 80 lies on it. While inspecting, the
  // click picks the element and the page does not notice; the same click afterwards presses it.
  await browser.clickAt(30, 80);
  await composer.getByText('button#save.primary').waitFor();
  assert.ok(!site.notes.includes('pressed'));
  await button('Inspecting...').click();
  await browser.clickAt(30, 80);
  await site.takeNote('pressed');
  // Sending turns the picked element into part of the message, and its label must then leave the
  // composer.
  await input.press('Enter');
  await messages.getByText('DOM Snippet (button#save.primary):').first().waitFor();
  await composer.getByText('button#save.primary').waitFor({ state: 'detached' });
});

test('what was typed into the page of an HTML file outlives other tabs and chats, until somebody asks for its new styles', async () => {
  const html = `<link rel="stylesheet" href="page.css">${NOTE_SCRIPT(site.origin)}
<input style="position: absolute; top: 0; left: 0; width: 300px" oninput="note(value)">`;
  const paint = (color: string) => ({ 'page.css': `body { background: ${color} }` });
  const chat = await browser.openChat({ 'Form.html': html, 'a.txt': 'A', ...paint('#0f0') });
  await browser.openLink('Form.html');
  await browser.waitForColor(100, 200, '010');
  await browser.clickAt(30, 10);
  await page.keyboard.type('half');
  await site.takeNote('half');

  // Another tab, another chat and the way back: the same page must still be there, so that '!' is
  // added to 'half'.
  await browser.openLink('a.txt');
  await browser.openChat({});
  await app.visit(`/conversation/${chat.id}`);
  await browser.tab('Form.html').click();
  await browser.clickAt(290, 10);
  await page.keyboard.type('!');
  await site.takeNote('half!');

  // The new style sheet raises the mark but does not reload the page, which would lose the text.
  // Asking for the file through its link then shows the blue and clears the mark.
  writeFiles(chat.workspace, paint('#00f'));
  await browser.changedMark.waitFor();
  await browser.clickAt(290, 10);
  await page.keyboard.type('?');
  await site.takeNote('half!?');
  await browser.link('Form.html').click();
  await browser.waitForColor(100, 200, '001');
  await browser.changedMark.waitFor({ state: 'detached' });

  // The same once more, with Refresh as the way of asking.
  writeFiles(chat.workspace, paint('#f00'));
  await browser.changedMark.waitFor();
  await button('Refresh').click();
  await browser.waitForColor(100, 200, '100');

  // Nothing has been typed since Refresh, so a change made by the agent appears without anybody
  // asking for it.
  await browser.view.send(`write page.css ${paint('#0f0')['page.css']}`);
  await browser.view.messages.getByRole('button', { name: 'Allow once', exact: true }).click();
  await browser.waitForColor(100, 200, '010');
});

test('whoever has followed a link of an HTML file stays there while an agent changes the site, until Refresh', async () => {
  // The dot tells which page is shown: red for home, white for about, yellow for about once it is
  // changed. The background tells which style sheet is in force.
  const dot = (color: string) => `<div style="position: absolute; top: 300px; width: 50px; height: 50px; ${color}">`;
  const look = '<style>body { margin: 0 }</style><link rel="stylesheet" href="page.css">';
  const chat = await browser.openChat({
    'home.html': `${look}<a href="about.html" style="display: block; height: 40px">About</a>${dot('background: #f00')}`,
    'about.html': look + dot('background: #fff'),
    'page.css': 'body { background: #0f0 }',
  });
  // Waits until the agent has finished, because the next message must not be sent into a running
  // turn.
  async function letAgentWrite(name: string, text: string): Promise<void> {
    await browser.view.send(`write ${name} ${text}`);
    await browser.view.messages.getByRole('button', { name: 'Allow once', exact: true }).click();
    await browser.view.waitUntilIdle();
  }
  await browser.openLink('home.html');
  await browser.waitForColor(20, 320, '100');
  // The link is a block 40 pixels high at the top of the page, so this click follows it.
  await browser.clickAt(20, 20);
  await browser.waitForColor(20, 320, '111');
  await letAgentWrite('page.css', 'body { background: #00f }');
  await browser.waitForColor(200, 200, '001');
  // The new background has arrived, and the dot is still white: the styles were renewed without a
  // jump back to the home page.
  assert.equal(await browser.readColor(20, 320), '111');
  await letAgentWrite('about.html', chat.readFile('about.html').replace('#fff', '#ff0'));
  await browser.waitForColor(20, 320, '110');
  // Refresh goes back to the file that the tab was opened for, hence the red dot.
  await button('Refresh').click();
  await browser.waitForColor(20, 320, '100');
});

test('editor and page of an HTML file scroll together', async () => {
  // The first 150 rows are red and the others blue, so the colour at a fixed point tells which
  // half the page has reached.
  const rows = Array.from(
    { length: 300 },
    (_, row) => `<p style="margin: 0; background: ${row < 150 ? '#f00' : '#00f'}">${row}`,
  );
  await browser.openChat({ 'long.html': rows.join('\n') });
  await browser.openLink('long.html');
  // The split screen may be open already, depending on how it was left before.
  if (await button('Open split screen').isVisible()) await button('Open split screen').click();
  await browser.waitForColor(100, 100, '100');
  const scroller = panel.locator('.cm-scroller');
  // Scrolls on by 500 pixels in each round until the page shows its blue half, so the height of
  // the editor's text need not be known.
  await waitFor('the page to follow', async () => {
    await scroller.evaluate((box) => box.scrollBy(0, 500));
    return (await browser.readColor(100, 100)) === '001';
  });
  // The wheel must now turn over the page, so the pointer is moved there first. Then the editor
  // has to arrive at its very top.
  await browser.screen.hover();
  await waitFor('the editor to follow', async () => {
    await page.mouse.wheel(0, -2000);
    return scroller.evaluate((box) => box.scrollTop === 0);
  });
});

test('a sign-in holds for every tab and after a restart, until the data is cleared; a killed host leaves no browser', async () => {
  using folder = createTemporaryFolder();
  const account = `${site.origin}/account`;
  {
    await using first = await startApplication({ userDataDir: folder.path });
    const tabs = await driveBrowser(first);
    await tabs.openFromReply(site.origin, 'Sign in');
    await tabs.clickRow('name');
    // The line break sends the form, and the title of the account page shows who is signed in.
    await first.page.keyboard.type('ada\n');
    await tabs.waitForTitle('Account of ada');
    await tabs.openTab(account, 'Account of ada');
    // Another conversation has tabs of its own, so for a moment there is no view at all.
    site.notes.length = 0;
    await tabs.openFromReply(account, 'Account of ada');
    // The notes were emptied before this page was opened, so the visit can only come from the new
    // load.
    assert.match(site.notes.join(), /visit=1/);
    const answer = await callHost(first.page, 'app.report-browser-webcontents-id', { webContentsId: 3 });
    assert.deepEqual(answer, { success: false, msg: 'Agent browser control is not enabled.' });
  }
  // The first application is gone with its block. The same data folder is all that the second one
  // shares with it, and the sign-in must come from there.
  await using second = await startApplication({ userDataDir: folder.path });
  const tabs = await driveBrowser(second);
  await tabs.openFromReply(account, 'Account of ada');
  await second.visit('/settings/system');
  await second.page.getByRole('region', { name: 'In-app browser' }).getByRole('button', { name: 'Clear' }).click();
  await second.page.getByRole('dialog').getByRole('button', { name: 'Clear browsing data' }).click();
  await second.page.getByText('Browsing data cleared').waitFor();
  await tabs.openFromReply(account, 'Account of nobody');
  // A killed host cannot run any code to close its browser, so the browser must end by itself. It
  // is looked for once, right after the stop.
  await second.stop('SIGKILL');
  assert.equal(tabs.findViewBrowser(), undefined);
});

test('the application ends on a page that holds unsaved work only when the person agrees', NEEDS_BUS, async () => {
  using _bus = await startSessionBus();
  await using tray = await startPanel();
  // Read after the bus has been started, and handed to the application explicitly. On leaving the
  // test the application goes first, then the panel, then the bus.
  const { DBUS_SESSION_BUS_ADDRESS } = process.env;
  await using own = await startApplication({ env: { DBUS_SESSION_BUS_ADDRESS } });
  const tabs = await driveBrowser(own);
  await tabs.openFromReply(site.origin, 'Sign in');
  // Selects everything first, so the note holds the new text alone. After a refused exit it also
  // shows that the page still takes input.
  const type = async (text: string) => {
    await tabs.clickRow('name');
    await own.page.keyboard.press('Control+A');
    await own.page.keyboard.type(text);
    await site.takeNote(`typed ${text}`);
  };
  await beginWork(tabs);
  await type('draft');
  const answer = (name: string) => own.page.getByRole('dialog').getByRole('button', { name }).click();
  // With this option the page is asked before it closes, as when a person closes the window, and
  // the call does not wait for the closing.
  await own.page.close({ runBeforeUnload: true });
  await answer('Continue Editing');
  await type('kept');
  // From here the end is asked for through the tray. Restart App and Quit must both put the
  // question, also with close-to-tray switched on.
  await callHost(own.page, 'system-settings:set-close-to-tray', { enabled: true });
  await tray.choose('Restart App');
  await answer('Continue Editing');
  await type('kept again');
  await tray.choose('Quit');
  await answer('Confirm Exit').catch((error: Error) => {
    // The window may go before it has heard that the click was made.
    if (!error.message.includes('has been closed')) throw error;
  });
  // Zero means that the application ended in its own way after the person agreed, and was not
  // killed or broken off.
  assert.equal(await own.exited, 0);
});
