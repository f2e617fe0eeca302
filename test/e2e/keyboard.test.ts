import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startApplication } from '../support/application.ts';
import { drivePreview, readSampleDocument } from '../support/preview-page.ts';
import { waitFor } from '../support/wait-for.ts';

const app = await startApplication();
after(() => app.stop());
const { page } = app;
const { view, panel, tab, button, openChat, openLink } = await drivePreview(app);
const { input: text, messages } = view;
const sidebar = page.locator('aside');
const letter = panel.frameLocator('iframe:visible').locator('section.docx');

async function openAndLeave(name: string | RegExp): Promise<void> {
  await page.getByRole('button', { name }).last().click();
  await page.locator('input:focus').press('Escape');
}

/** What somebody does with the mouse in the middle of a sentence that they write to the agent. */
const BETWEEN: Record<string, () => Promise<unknown>> = {
  'reads the reply': () => messages.getByText('A reply to read', { exact: true }).click(),
  'copies the reply': () => messages.getByRole('button', { name: 'Copy' }).last().click(),
  'looks at the name of the chat': () => openAndLeave(/^Chat \d/),
  'looks at the search': () => openAndLeave('Search messages'),
  'folds the teams': () => sidebar.getByRole('button', { name: 'Teams', exact: true }).dblclick(),
  'clicks beside all buttons': () => clickBeside(),
  'clicks into a document': () => letter.click(),
};
const clickBeside = () => sidebar.click({ position: { x: 20, y: 500 } });

test('whoever does something with the mouse in the middle of a sentence goes on with it', async (t) => {
  const chat = await openChat({ 'report.docx': readSampleDocument('report.docx') });
  await chat.talk('say A reply to read');
  await openLink('report.docx');
  await letter.waitFor();
  await t.test('whose text gives way to another between two words', async () => {
    await text.fill('this');
    await text.evaluate((field) => {
      const press = (target: Element, key: string) =>
        target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
      press(field, 's');
      field.blur();
      for (const key of ' and that') press(document.body, key);
    });
    await waitFor('the words', async () => (await text.inputValue()) === 'this and that');
  });
  for (const [what, act] of Object.entries(BETWEEN)) {
    await t.test(`who ${what}`, async () => {
      await text.fill('');
      await text.click();
      await page.keyboard.type('this ');
      await act();
      // Keys that follow at once may overtake the first one, which a document has to pass on.
      await page.keyboard.type('a');
      await view.composer.locator('textarea:focus').waitFor();
      await page.keyboard.type('nd that', { delay: 40 });
      await waitFor('the words', async () => (await text.inputValue()) === 'this and that');
    });
  }
  await t.test('who types into a document while the window is busy', async () => {
    await text.fill('this ');
    await letter.click();
    await letter.evaluate(() => {
      for (const key of 'and that') dispatchEvent(new KeyboardEvent('keydown', { key }));
    });
    await waitFor('the words', async () => (await text.inputValue()) === 'this and that');
  });
});

test('an input method, which works only in a text, finds one after a click beside everything', async () => {
  await openChat({});
  await text.dispatchEvent('compositionstart');
  await clickBeside();
  await view.composer.locator('textarea:focus').waitFor();
});

test('a document that was clicked into keeps the keyboard, until a click beside it', async (t) => {
  await openChat({ 'report.md': 'A line to read', 'report.docx': readSampleDocument('report.docx') });
  await text.fill('Half of a');
  await text.dispatchEvent('compositionstart');
  const clickText = () => panel.getByText('A line to read').click();
  const clickPage = () => letter.click();
  const clickBar = () => panel.getByTestId('preview-toolbar').click();
  const refresh = () => button('Refresh').click();
  for (const [what, name, ...clicks] of [
    ['its text', 'report.md', clickText],
    ['the bar above it', 'report.md', clickBar],
    ['a button, after its text', 'report.md', clickText, refresh],
    ['a button, after its page', 'report.docx', clickPage, refresh],
  ] as const) {
    await t.test(`a click on ${what}`, async () => {
      await openLink(name);
      for (const click of clicks) await click();
      await page.keyboard.press('Enter');
      await page.keyboard.press('ControlOrMeta+w');
      await tab(name).waitFor({ state: 'detached' });
      assert.equal(await text.inputValue(), 'Half of a');
    });
  }
  await openLink('report.md');
  await button('Source').click();
  await clickText();
  await panel.locator('.cm-content:focus').waitFor();
  await clickBeside();
  await view.composer.locator('textarea:focus').waitFor();
});

test('a reason for a "no" stays in one piece when its writer unfolds the rest of the request', async () => {
  await openChat({});
  await view.send(`write notes.md ${'line\n'.repeat(60)}`);
  const reason = messages.getByPlaceholder('No, do this instead…');
  await reason.click();
  await page.keyboard.type('Put it ');
  await messages.getByRole('button', { name: 'Expand More' }).click();
  await page.keyboard.type('elsewhere');
  await waitFor('the reason', async () => (await reason.inputValue()) === 'Put it elsewhere');
});
