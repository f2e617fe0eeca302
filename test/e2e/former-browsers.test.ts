/*
 * Runs the web interface and the canvas after `takeNewerAway` has been applied to the page, and
 * fails on errors that point to something the browser lacks. In both tests `listFailures` listens
 * from before the load that counts, and its list must be empty at the end. The first test goes
 * from the login through replies of a scripted agent to files in the workspace; the second makes a
 * canvas in the application's own window.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { startApplication } from '../support/application.ts';
import { createConversation } from '../support/conversations.ts';
import { takeNewerAway } from '../support/former-browser.ts';
import { readSampleDocument } from '../support/preview-page.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import { startHeadless, startVisitorBrowser, submitLogin } from '../support/webui.ts';

/** What a reply can hold, and an element that shows that it was drawn. */
const DRAWN = [
  ['$$\\sum_{i=1}^n i$$', '.katex-html'],
  ['```ts\nconst one: number = 1;\n```', '.hljs-number'],
  ['```mermaid\nflowchart TD\nA-->B\n```', 'svg[aria-roledescription^="flowchart"]'],
  ['```mermaid\nsequenceDiagram\nA->>B: Hi\n```', 'svg[aria-roledescription="sequence"]'],
  ['| A | B |\n|---|---|\n| 1 | 2 |', 'td'],
] as const;

/**
 * Returns the array that the listeners go on filling, so call it before the load of interest and
 * read it at the end. Uncaught errors all count; of the console only messages such as `x.at is not
 * a function` do, which brings in errors that were caught and logged.
 */
function listFailures(page: Page): string[] {
  const failures: string[] = [];
  page.on('pageerror', (error) => failures.push(String(error)));
  page.on(
    'console',
    (message) => /(not a function|not a constructor|not defined)/.test(message.text()) && failures.push(message.text()),
  );
  return failures;
}

test('a browser of spring 2023 signs in, writes, draws what a reply holds, and shows and edits files', async () => {
  // What is declared with `using` is released in reverse order: the browser, the server, then the
  // folder that holds the workspace.
  using folder = createTemporaryFolder();
  const documents = ['report.docx', 'deck.pptx', 'sales.xlsx'];
  for (const name of documents) writeFiles(folder.path, { [name]: readSampleDocument(name) });
  writeFiles(folder.path, { 'notes.ts': 'const two = 2;\n', 'site.html': '<h1>Site</h1><a href="two.html">Two</a>' });
  await using server = await startHeadless();
  await using browser = await startVisitorBrowser();
  const { assistant } = await registerScriptedAgent(server.backend);
  const { id } = await createConversation(server.backend, {
    name: 'Long ago',
    assistant: { id: assistant.id },
    extra: { workspace: folder.path },
  });
  // On a blank page the listeners and the older browser can be set up before the application's
  // first script runs.
  const page = await browser.open('about:blank');
  const failures = listFailures(page);
  await takeNewerAway(page);
  await page.goto(server.url);
  await submitLogin(page, server.password);
  await page.getByTestId('guid-input').waitFor();
  // A change of the hash alone keeps the document, so the page is not loaded again after the
  // login.
  await page.evaluate((hash) => location.assign(hash), `#/conversation/${id}`);

  const input = page.locator('[data-testid$="-sendbox"] textarea').first();
  const messages = page.locator('.conversation-messages');
  async function ask(text: string): Promise<void> {
    await input.fill(`say ${text}`);
    await input.press('Enter');
  }
  for (const [source, drawn] of DRAWN) {
    await ask(`Look:\n\n${source}`);
    await messages.locator(drawn).last().waitFor();
  }

  const files = [...documents, 'notes.ts', 'site.html'];
  await ask(files.map((name) => `[${name}](${join(folder.path, name)})`).join(' '));
  const panel = page.getByTestId('preview-panel');
  const open = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
  // The report and the slides need only show some letter or digit, while the sheet must show a
  // number with its comma and two decimals. `iframe:visible` passes over frames that are hidden.
  for (const [name, text] of [
    ['report.docx', /\w/],
    ['deck.pptx', /\w/],
    ['sales.xlsx', '1,234.50'],
    ['site.html', 'Site'],
  ] as const) {
    await open(name);
    await panel.frameLocator('iframe:visible').locator('body').getByText(text).first().waitFor();
  }
  await open('notes.ts');
  await panel.locator('.cm-content').getByText('const two').waitFor();
  assert.deepEqual(failures, []);
});

test('the canvas draws in a browser of spring 2023', async () => {
  await using app = await startApplication();
  const failures = listFailures(app.page);
  await takeNewerAway(app.page);
  // The desktop's window is one of Chromium, where this is old.
  await app.page.addInitScript(() => Object.assign(window, { requestIdleCallback: setTimeout }));
  // The application had loaded before its page was changed, and an init script takes hold at the
  // next load.
  await app.page.reload();
  await app.visit('/canvas');
  const canvas = app.page.frameLocator('iframe[title="Canvas"]');
  await canvas.getByRole('button', { name: 'New canvas' }).click();
  await canvas.locator('canvas.interactive').waitFor();
  assert.deepEqual(failures, []);
});
