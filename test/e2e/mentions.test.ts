/*
 * Types "@" mentions of files and "@@" mentions of conversations into the chat input of a running
 * application, and checks what goes along with the message. The application, the scripted
 * assistant and the workspace folder are set up once and shared, so every test opens the chat
 * anew. From there a test types, waits for the text to settle into the escaped form of the
 * mention, and sends with a helper that catches the POST and returns its body. The assertions read
 * `files`, `sessions` and `content` there, and the marks and chips in the composer.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const folder = createTemporaryFolder();
// All three names contain "notes", yet the menu is expected to list two hits, so the one under
// node_modules must stay out. The space in "my notes.md" calls for the escaped form, and its 12
// bytes are what the chip shows as "MD: 12".
writeFiles(folder.path, { 'docs/my notes.md': 'twelve bytes', 'notes-old.txt': '', 'node_modules/notes': '' });
// Stands for the person who chooses a file in the desktop's dialog.
const programs = createTemporaryFolder();
// The script prints what "chosen" holds at that moment, so a test picks a file by writing its path
// there before it opens the dialog. The folder stands first in PATH, so this program is found
// before an installed one.
writeFileSync(join(programs.path, 'zenity'), `#!/bin/sh\ncat "${programs.path}/chosen"\n`, { mode: 0o755 });
const env = { PATH: programs.path + delimiter + process.env.PATH, DISPLAY: ':0' };
const app = await startApplication({ env });
after(async () => {
  await app.stop();
  for (const { remove } of [folder, programs]) remove();
});
const { assistant } = await registerScriptedAgent(app.backend);
const chat = driveChatPage(app);
const { input, composer } = chat;
const fileMenu = composer.getByRole('listbox', { name: 'File mentions' });
const marks = composer.locator('mark');

const open = () => chat.open(assistant.id, { extra: { workspace: folder.path } });
const waitForText = (text: string) => waitFor(`"${text}"`, async () => (await input.inputValue()) === text);

/**
 * Listens before Enter is pressed, as a request that has already left would be missed. It returns
 * once the input is empty, so that the next typing does not mix with the sent text.
 */
async function sendAndRead() {
  const request = app.page.waitForRequest((one) => one.method() === 'POST' && one.url().endsWith('/messages'));
  await input.press('Enter');
  const body = (await request).postDataJSON();
  await waitForText('');
  return body;
}

test('"@" attaches a file for as long as the text mentions it', async () => {
  await open();
  async function mention(): Promise<void> {
    await input.pressSequentially('see @notes');
    const listHits = async () => (await fileMenu.getByRole('option').allTextContents()).join('\n');
    // The dot does not match a line break, so the pattern fits exactly two lines in this order.
    // ArrowDown then goes to the second one.
    await waitFor('the two hits, best first', async () => /^notes-old.*\nmy notes.*$/.test(await listHits()));
    await input.press('ArrowDown');
    await input.press('Enter');
    await waitForText('see @docs/my\\ notes.md ');
  }
  await mention();
  assert.equal(await marks.textContent(), '@docs/my\\ notes.md');
  const chip = composer.getByText('MD: 12');
  await chip.waitFor();
  await input.fill('');
  await chip.waitFor({ state: 'detached' });

  await mention();
  await composer.getByLabel('Remove my notes.md').click();
  await chip.waitFor({ state: 'detached' });
  await waitForText('see ');
  await input.fill('');

  await mention();
  // Nothing is typed after the reload, so text and file must both come from what was kept.
  await app.page.reload();
  const { files } = await sendAndRead();
  assert.deepEqual(
    files.map((file: { relative_path?: string }) => file.relative_path),
    ['docs/my notes.md'],
  );
  await chip.waitFor({ state: 'detached' });
});

test('Escape closes the menu until the token changes, and without hits Enter sends', async () => {
  await open();
  await input.pressSequentially('@not');
  await fileMenu.waitFor();
  await input.press('Escape');
  await fileMenu.waitFor({ state: 'detached' });
  await input.pressSequentially('hing');
  await fileMenu.getByText('The search result is empty').waitFor();
  assert.equal((await sendAndRead()).content, '@nothing');
});

test('what is mentioned in haste goes along, also with a full stop behind it and when the prompt is recalled', async () => {
  const { id } = await chat.create(assistant.id, { name: 'Salary list' });
  await open();
  await app.page.route('**/mentionable?*', (route) => setTimeout(500).then(() => route.continue()));
  await input.pressSequentially('compare with @@sal', { delay: 40 });
  await input.press('Enter');
  await waitForText('compare with @@Salary\\ list ');
  await input.press('Backspace');
  await input.pressSequentially('.');
  assert.deepEqual((await sendAndRead()).sessions, [{ id }]);
  await chat.waitUntilIdle();

  await input.pressSequentially('compare with @@sal');
  await input.press('Enter');
  // Typed while the choice is still pending; the words must land behind the completed name.
  await input.pressSequentially('and with the others');
  await waitForText('compare with @@Salary\\ list and with the others');
  assert.deepEqual((await sendAndRead()).sessions, [{ id }]);
  await chat.waitUntilIdle();
  await input.press('ArrowUp');
  await marks.waitFor();
  assert.deepEqual((await sendAndRead()).sessions, [{ id }]);
});

test('"@@" refers to a conversation, also from the chip of a sent message', async () => {
  const other = await chat.create(assistant.id, { name: 'Travel plan' });
  await open();
  await input.pressSequentially('see @@trav');
  await composer.getByRole('option', { name: /Travel plan/ }).click();
  await waitForText('see @@Travel\\ plan ');
  await app.page.reload();
  assert.deepEqual((await sendAndRead()).sessions, [{ id: other.id }]);
  await chat.waitUntilIdle();

  await chat.messages.getByText('@@Travel plan').click();
  await waitForText('@@Travel\\ plan ');
  await marks.waitFor();
  await input.press('ControlOrMeta+Enter');
  await app.page.getByRole('region', { name: 'Draft box' }).getByRole('button', { name: 'Edit' }).click();
  await waitForText('@@Travel\\ plan ');
  await marks.waitFor();
  // Without a mention in the text the field is absent, not an empty list.
  await input.fill('never mind');
  assert.equal((await sendAndRead()).sessions, undefined);
});

test('a look at a former prompt changes nothing of what is attached', async () => {
  await open();
  async function attach(name: string): Promise<void> {
    writeFiles(programs.path, { chosen: `/files/${name}` });
    await composer.getByRole('button', { name: 'Add files' }).click();
    await app.page.getByRole('menuitem', { name: 'Add files' }).click();
    await composer.getByLabel(`Remove ${name}`).waitFor();
  }
  await attach('former.txt');
  await input.fill('see this');
  await sendAndRead();
  await chat.waitUntilIdle();

  await attach('budget.txt');
  await input.fill('compare with @notes-old.txt');
  // Emptying the recalled prompt and undoing must both bring back the unsent text.
  for (const back of ['Delete', 'ControlOrMeta+Z']) {
    await input.press('Home');
    await input.press('ArrowUp');
    await waitForText('see this');
    await input.press('ControlOrMeta+A');
    await input.press(back);
    await waitForText('compare with @notes-old.txt');
  }
  const { files } = await sendAndRead();
  // The lookahead rejects "former" at any position, so the file of the recalled prompt must not
  // have come along.
  assert.match(JSON.stringify(files), /^(?!.*former).*budget/);
});
