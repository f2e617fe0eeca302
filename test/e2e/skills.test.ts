import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Assistant } from '../../src/common/records/assistant.ts';
import type { MessagePage } from '../../src/common/records/message.ts';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { startSkillRegistry } from '../support/skill-registry.ts';
import { skillFile } from '../support/skills.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const registry = await startSkillRegistry({ charts: { 'SKILL.md': skillFile('charts', 'Draw bars.'), 'a.txt': 'a' } });
const source = createTemporaryFolder();
const app = await startApplication({ env: { ...registry.env, ORVEL_SKILLHUB_URL: '' } });
const { page } = app;
after(async () => {
  await app.stop();
  registry[Symbol.dispose]();
  source.remove();
});
await page.setViewportSize({ width: 1200, height: 900 });

const main = page.locator('main');
const dialog = page.getByRole('dialog');
const press = (name: string | RegExp, scope = main) => scope.getByRole('button', { name, exact: true }).click();
const row = (name: string) => main.getByRole('listitem').filter({ hasText: `All about ${name}` });

test('a folder of skills is imported, and the history says what to mend in the one that failed', async () => {
  writeFiles(source.path, {
    'one/SKILL.md': skillFile('C# 100%', 'The word is QUINCE.'),
    'one/scripts/run.py': 'print("ran")',
    'two/SKILL.md': skillFile('two'),
    'three/SKILL.md': skillFile('three'),
    'bad/SKILL.md': 'No front matter',
  });
  await app.visit('/skills');
  await main.getByText(/up to 8.0 MB per file and 32 MB per skill/).waitFor();
  await press('Add Skill');
  await page.getByRole('menuitem', { name: 'Import Skills' }).click();
  await press('Folder', dialog);
  // The first listing fills it, and would do so in the middle of the typing.
  await dialog.locator('input[value^="/"]').waitFor();
  await dialog.getByRole('textbox').fill(source.path);
  // A question that was still closing would take the focus, and Enter would close the picker.
  assert.equal(await dialog.count(), 1);
  await dialog.getByRole('textbox').press('Enter');
  await dialog.getByText('three').waitFor();
  await dialog.getByRole('button').last().click();
  await page.getByText(/Imported 3 skill\(s\), 1 failed: bad: SKILL.md is missing/).waitFor();
  await row('two').waitFor();

  await press('Recent imports');
  await main.getByText('Partial').waitFor();
  await main.getByText(`Source: ${join(source.path, 'bad')}`).waitFor();
  await press('Back to skills');
});

test("a skill's files are shown, and it is attached to an assistant and taken off again", async () => {
  const { id } = await app.backend.call<Assistant>('POST', '/api/assistants', { name: 'Grocer' });
  await page.reload();
  await row('C# 100%').click();
  await main.getByText('The word is QUINCE.').waitFor();
  for (const name of ['scripts', 'run.py']) await main.getByRole('treeitem', { name }).click();
  await main.getByText('print("ran")').waitFor();

  await press('Attach to assistant');
  await page.getByRole('menuitem', { name: 'Grocer' }).click();
  await main.getByRole('heading', { name: 'Used by (1)' }).waitFor();
  const assistants = await app.backend.call<Assistant[]>('GET', '/api/assistants');
  assert.deepEqual(assistants.find((one) => one.id === id)?.enabled_skills, ['C# 100%']);
  await press('Remove');
  await main.getByRole('heading', { name: 'Used by (0)' }).waitFor();
  await press('All skills');
});

test('a highlighted official skill opens its tab, to which its page leads back', async () => {
  await app.visit('/settings/skills?highlight=mermaid');
  await main.locator('[data-highlighted=true]').getByText('Mermaid diagrams').click();
  await press('All skills');
  await main.getByRole('tab', { name: 'Official Skills', selected: true }).waitFor();
  assert.equal(app.currentRoute(), '/settings/skills');
});

test('a deleted skill still applies in the chat that had chosen it', async () => {
  const chat = driveChatPage(app);
  const { id } = await chat.open((await registerScriptedAgent(app.backend)).assistant.id);
  async function say(text: string): Promise<void> {
    await chat.visit(id);
    await chat.send(text);
    await waitFor('the reply', async () => {
      const { items } = await app.backend.call<MessagePage>('GET', `/api/conversations/${id}/messages`);
      return new RegExp(`You said: ${text}.*QUINCE`).test(JSON.stringify(items.at(-1)));
    });
  }
  await press('Skills');
  await page.getByRole('menuitemcheckbox', { name: 'C# 100%' }).click();
  await page.keyboard.press('Escape');
  await say('Before');

  await app.visit('/skills');
  await row('C# 100%').getByRole('button', { name: 'Delete' }).click();
  await press('Delete', dialog);
  await row('C# 100%').waitFor({ state: 'detached' });
  await say('After');
});

test('select-all takes only what the search shows, and a batch reports what it could not delete', async () => {
  await app.visit('/skills');
  await press('Batch manage');
  await main.getByPlaceholder('Search skills...').fill('TWO');
  await main.getByLabel('Select All').check();
  await main.getByPlaceholder('Search skills...').fill('');
  await main.getByText('1 selected').waitFor();
  await row('three').click();
  await app.backend.call('DELETE', '/api/skills/three');
  await press('Delete (2)');
  await press('Delete', dialog);
  await page.getByText('Deleted 1 skill(s), 1 failed').waitFor();
  await main.getByText('No skills found').waitFor();
});

test('a skill of the market is looked at and installed, and a source without an address says so', async () => {
  await main.getByRole('tab', { name: 'Skill Market' }).click();
  await main.getByRole('combobox', { name: 'Source' }).click();
  await page.getByTitle('SkillHub').click();
  await main.getByText('The skill market is not set up').waitFor();
  await main.getByRole('combobox', { name: 'Source' }).click();
  await page.getByTitle('ClawHub').click();

  await press('Details');
  await dialog.getByText('Draw bars.').waitFor();
  await page.keyboard.press('Escape');
  // Until the panel takes the focus, "Details" has it too.
  await dialog.waitFor({ state: 'detached' });
  await main.locator(':focus', { hasText: 'Details' }).waitFor();
  await page.keyboard.press('Enter');
  await dialog.getByText('Draw bars.').waitFor();
  registry.intercept = (url, response) => url.searchParams.get('path') === 'a.txt' && Boolean(response.end('b'));
  await press('Install', dialog);
  await dialog.getByText('The skill package failed validation').waitFor();
  registry.intercept = () => false;
  await press('Retry', dialog);
  await press(/Install$/, dialog);
  await press(/View my skills$/, dialog);
  await row('charts').getByRole('button', { name: 'Delete' }).waitFor();
});
