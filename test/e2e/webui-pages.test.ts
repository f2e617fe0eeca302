import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createConversation } from '../support/conversations.ts';
import { readSampleDocument } from '../support/preview-page.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';
import { startWebSite } from '../support/web-site.ts';
import { startHeadless, startVisitorBrowser, submitLogin } from '../support/webui.ts';

const SQUARE = '<svg xmlns="http://www.w3.org/2000/svg" width="50" height="50"/>';

test('in a browser an HTML file gets its assets inlined and may save files, a web page a frame with a way out, and a hidden document holds no connection', async () => {
  using folder = createTemporaryFolder();
  using site = await startWebSite({ '/open': '<h1>Open to frames</h1>' });
  await using server = await startHeadless();
  await using browser = await startVisitorBrowser();
  writeFiles(folder.path, {
    'outside.svg': SQUARE,
    'work/sales.xlsx': readSampleDocument('sales.xlsx'),
    'work/img/a.svg': SQUARE,
    'work/site/a.css': 'h1 { color: rgb(1, 2, 3) }',
    'work/site/a.js': 'document.querySelector("h1").title = "Found"',
    'work/site/index.html':
      '<script defer src="a.js"></script><link rel="stylesheet" href="a.css"><h1>Hello</h1><p hidden>Restyled</p><img src="../img/a.svg"><img src="../../outside.svg">' +
      '<a href="#end">Down</a> <a href="two.html">Next</a> <a href="data:text/csv,1" download="sales.csv">Export</a><p id="end" style="margin-top: 3000px">End</p>',
    'work/site/two.html': '<h1>Second</h1>',
  });
  const workspace = join(folder.path, 'work');
  const { assistant } = await registerScriptedAgent(server.backend);
  const { id } = await createConversation(server.backend, {
    name: 'Pages',
    assistant: { id: assistant.id },
    extra: { workspace },
  });

  const page = await browser.open(server.lanUrl);
  await submitLogin(page, server.password);
  await page.getByTestId('guid-input').waitFor();
  await page.evaluate((hash) => location.assign(hash), `#/conversation/${id}`);
  const input = page.locator('[data-testid$="-sendbox"] textarea').first();
  await input.fill(
    `say [index.html](${workspace}/site/index.html) [the site](${site.origin}/open) [sales.xlsx](${workspace}/sales.xlsx)`,
  );
  await input.press('Enter');

  const panel = page.getByTestId('preview-panel');
  const frame = panel.frameLocator('iframe');
  const steps = await page.evaluate(() => history.length);
  await page.getByRole('button', { name: 'index.html', exact: true }).click();
  const facts = await frame.locator('h1[title="Found"]').evaluate((heading) => ({
    color: getComputedStyle(heading).color,
    sources: Array.from(document.images, (image) => image.getAttribute('src')?.slice(0, 6)),
    origin: window.origin,
  }));
  assert.deepEqual(facts, { color: 'rgb(1, 2, 3)', sources: ['data:i', '../../'], origin: 'null' });
  assert.equal(await page.evaluate(() => history.length), steps);
  assert.equal(await panel.getByText('Inspect element').count(), 0);

  writeFiles(folder.path, { 'work/site/a.css': '[hidden] { display: block }' });
  await page.getByRole('button', { name: 'index.html', exact: true }).click();
  await frame.getByText('Restyled').waitFor();

  const [download] = await Promise.all([page.waitForEvent('download'), frame.getByText('Export').click()]);
  assert.equal(download.suggestedFilename(), 'sales.csv');
  await frame.getByText('Down').click();
  await waitFor('the end', () => frame.locator('html').evaluate((root) => root.scrollTop > 1000));
  await frame.getByText('Next').click();
  await frame.getByText('Second').waitFor();

  await page.getByRole('link', { name: 'the site' }).click();
  await panel.locator(`iframe[src="${site.origin}/open"]`).contentFrame().getByText('Open to frames').waitFor();
  assert.equal(
    await panel.getByRole('link', { name: 'Open in system browser' }).getAttribute('href'),
    `${site.origin}/open`,
  );

  const waiting = new Set<unknown>();
  page.on('request', (request) => request.url().includes('after=') && waiting.add(request));
  page.on('requestfinished', (request) => waiting.delete(request));
  page.on('requestfailed', (request) => waiting.delete(request));
  const openDocument = () => page.getByRole('button', { name: 'sales.xlsx', exact: true }).click();
  await openDocument();
  await panel.frameLocator('iframe:visible').getByText('1,234.50').waitFor();
  await waitFor('the document to wait for changes', () => waiting.size === 1);
  await panel.getByRole('button', { name: 'Collapse panel' }).click();
  await waitFor('the connection to be free', () => waiting.size === 0);
  await openDocument();
  await waitFor('the document to wait again', () => waiting.size === 1);
});
