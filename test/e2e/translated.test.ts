import assert from 'node:assert/strict';
import { after, afterEach, test } from 'node:test';
import type { Locator } from 'playwright-core';
import type { CronJob } from '../../src/common/records/cron.ts';
import { startApplication } from '../support/application.ts';
import { createLongCommand } from '../support/chat.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { PROTOCOLS } from '../support/chat-platforms/protocols.ts';
import { startStandIn } from '../support/chat-platforms/stand-in.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import { translatePage } from '../support/translation.ts';

const folder = createTemporaryFolder();
writeFiles(folder.path, { 'notes.md': '', 'notice.md': '' });
const weixin = await startStandIn('weixin', PROTOCOLS.weixin);
const app = await startApplication({ env: weixin.env });
after(async () => {
  await app.stop();
  weixin[Symbol.dispose]();
  folder.remove();
});
const { page } = app;
await page.setViewportSize({ width: 1280, height: 900 });
const { assistant } = await registerScriptedAgent(app.backend);
const { faults, waitUntilTranslated } = await translatePage(page);
const chat = driveChatPage(app);
const { messages, composer, input } = chat;
const button = (name: string | RegExp, within: Locator = page.locator('body')) =>
  within.getByRole('button', { name, exact: true });

afterEach(() => assert.deepEqual(faults.splice(0), []));

const open = () => chat.open(assistant.id, { extra: { workspace: folder.path } });

async function choose(field: Locator, choice: string): Promise<void> {
  await waitUntilTranslated();
  await field.click();
  await page.locator('.ant-select-item-option').getByText(choice, { exact: true }).click();
  await page.locator('.ant-select-content').getByText(choice, { exact: true }).waitFor();
}

test("an agent's form shows the choice that it sends, also after another one and none", async () => {
  await open();
  const where = { type: 'string', title: 'Deploy where?', enum: ['staging', 'production'] };
  const requestedSchema = { type: 'object', properties: { where, restart: { type: 'boolean', title: 'Restart' } } };
  await chat.send(`replay ${JSON.stringify({ elicitation: { mode: 'form', message: 'Ready', requestedSchema } })}`);
  const field = messages.getByRole('combobox').first();
  await choose(field, 'staging');
  await choose(field, 'production');
  await waitUntilTranslated();
  await messages.locator('.ant-select-clear').first().click({ force: true });
  await choose(field, 'production');
  await button('Submit answers').click();
  await messages.getByText(/"where": "production"/).waitFor();
});

test('the menus of the composer and the colours of its mentions follow what is typed', async () => {
  await open();
  await input.pressSequentially('/');
  const menu = composer.getByRole('listbox');
  await menu.getByRole('option').first().waitFor();
  await waitUntilTranslated();
  await input.pressSequentially('c');
  await menu.locator('mark').first().waitFor();
  await waitUntilTranslated();
  await input.pressSequentially('o');
  await menu.locator('mark').getByText('co').first().waitFor();

  await input.fill('');
  for (const name of ['notes.md', 'notice.md']) {
    await input.pressSequentially(`@${name.slice(0, 4)}`);
    await menu.getByText(name, { exact: true }).click();
    await waitUntilTranslated();
    await input.pressSequentially('and ');
  }
  const layer = composer.locator('div:has(> mark)');
  assert.equal((await layer.textContent())?.replace('\u200b', ''), await input.inputValue());
  await input.fill('');
});

test('the states of steps, commands, drafts and levels are those of now', async () => {
  await open();
  const command = createLongCommand();
  await chat.send(`think One two three ; tool ; run ${command.line}`);
  await messages.getByTestId('terminal-card-status').getByText('Running').waitFor();
  await input.fill('say later');
  await input.press('ControlOrMeta+Enter');
  const draftBox = page.getByRole('region', { name: 'Draft box' });
  const mode = button('Toggle send mode', draftBox);
  await mode.getByText('Manual').waitFor();
  await waitUntilTranslated();
  await mode.click();
  await mode.getByText('Auto send').waitFor();
  await messages.getByTestId('terminal-card-stop').click();
  await messages.getByTestId('terminal-card-status').getByText('Stopped').waitFor();

  await page.getByTestId('runtime-model-trigger').click();
  await waitUntilTranslated();
  await page.getByRole('slider').press('End');
  await page.keyboard.press('Escape');
});

test('a search in the chat goes on with the next letter', async () => {
  await open();
  await chat.send('say apple, apricot and april');
  await chat.waitUntilIdle();
  await page.keyboard.press('Control+f');
  const panel = page.getByRole('dialog');
  for (const letters of ['ap', 'apr', 'apri', 'apric']) {
    await page.keyboard.type(letters.at(-1) === 'p' ? letters : letters.slice(-1));
    await panel.locator('strong').getByText(letters).first().waitFor();
    await waitUntilTranslated();
  }
  await page.keyboard.press('Escape');
});

test('a task says when it runs, in its form and when it has been paused', async () => {
  await app.visit('/scheduled');
  await button('New task').click();
  await page.getByRole('menuitem', { name: 'Create manually' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Name').fill('News');
  await choose(dialog.getByLabel('Assistant', { exact: true }), 'Scripted');
  await dialog.getByLabel('Prompt').fill('say News');
  await choose(dialog.getByLabel('Frequency'), 'Daily');
  await choose(dialog.getByLabel('Frequency'), 'Manual');
  await choose(dialog.getByLabel('Frequency'), 'Daily');
  await button('Save').click();
  const row = page.getByRole('listitem').filter({ hasText: 'News' });
  await row.getByText(/Next run: .*\d/).waitFor();
  await waitUntilTranslated();
  await row.getByRole('switch').click();
  await row.getByText(/Next run: \D*$/).waitFor();
  const [job] = await app.backend.call<CronJob[]>('GET', '/api/cron/jobs');
  assert.equal(job?.enabled, false);
});

test('WeChat is connected by its code', async () => {
  await app.visit('/settings/webui');
  await page.getByRole('tab', { name: 'Channels' }).click();
  const card = page.getByRole('region', { name: 'WeChat', exact: true });
  await card.getByRole('button', { expanded: false }).first().click();
  await button('Scan to Login', card).click();
  await card.getByText('Scan', { exact: false }).first().waitFor();
  await waitUntilTranslated();
  weixin.write({ text: 'scaned', group: 'silent' });
  await card.getByText('Scanned, waiting').waitFor();
  await waitUntilTranslated();
  weixin.write({ text: 'confirmed', group: 'silent' });
  await card.getByText('Connected', { exact: true }).waitFor();
});
