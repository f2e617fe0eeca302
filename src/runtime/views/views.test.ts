/*
 * Tries views in a real browser against a local site: leaving pages that do not yield, asking a
 * busy page about its work, and the reports and limits of downloads. The tests share one browser
 * and one site, but each opens a private view of its own through `showForm`, which also gathers
 * the reports and closes the view at the end.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { findTestBrowser } from '../../../test/support/desktop.ts';
import { createTemporaryFolder } from '../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../test/support/wait-for.ts';
import { startWebSite } from '../../../test/support/web-site.ts';
import type { ViewReport } from '../types.ts';
import { createViews } from './views.ts';

const folder = createTemporaryFolder();
const site = await startWebSite();
const profileFolder = join(folder.path, 'profile');
const views = createViews({ browserPaths: [findTestBrowser()], profileFolder, downloadFolder: folder.path });
// The folder goes last because the browser keeps its profile there. With `finally`, a step that
// fails does not keep the next from running.
after(() => views.stop().finally(site.stop).finally(folder.remove));

async function showForm() {
  const view = await views.open('private');
  const reports: ViewReport[] = [];
  view.on('report', (report) => reports.push(report));
  await view.load({ url: site.origin });
  // `load` resolves before the page is there, so the title tells when it has come.
  await waitFor('the form', () => view.title === 'Sign in');
  return { view, reports, [Symbol.asyncDispose]: view.close };
}

/** Resolves when the page has begun with it. */
async function startScript({ view, reports }: Awaited<ReturnType<typeof showForm>>, script: string): Promise<void> {
  // The delay lets `evaluate` return before the script blocks the page, which could answer nothing
  // afterwards.
  await view.evaluate(`setTimeout(() => { console.log('off'); ${script} }, 100)`);
  await waitFor('the script to start', () =>
    reports.some((report) => report.type === 'console' && report.text === 'off'),
  );
}

const CLICK = { kind: 'down', x: 300, y: 500, modifiers: 0, buttons: 1, button: 0, clicks: 1 } as const;

// Leaving gives the page 2 s to answer, then ends its script and dismisses dialogs for up to 2 s
// more. That frees the loop and the single `confirm`. The last page opens a new dialog after each
// one dismissed, so the count passes 1 and the view is closed instead.
for (const { name, script, outcome } of [
  { name: 'runs without end can be left', script: 'for (;;);', outcome: 'Other' },
  { name: 'waits for an answer can be left', script: 'confirm("Well?")', outcome: 'Other' },
  { name: 'asks without end is closed when it is left', script: 'for (;;) confirm("Again?")', outcome: 'closed' },
]) {
  test(`a page that ${name}`, async () => {
    await using form = await showForm();
    const { view } = form;
    let isClosed = false;
    view.on('closed', () => {
      isClosed = true;
    });
    await startScript(form, script);
    await view.load({ url: `${site.origin}/other` });
    await waitFor(outcome, () => (isClosed ? 'closed' : view.title) === outcome);
  });
}

test('a page that is too busy to be asked counts as one that holds work', async () => {
  await using form = await showForm();
  // Without a press, `holdsWork` would answer false without asking the page.
  await form.view.sendInput(CLICK);
  await startScript(form, 'for (;;);');
  assert.equal(await form.view.holdsWork(), true);
});

test('an address that turns out to be a download gives way to that of the page which stays', async () => {
  await using form = await showForm();
  const { view, reports } = form;
  // Drops the `navigated` report of the form itself, which `find` would otherwise return below.
  reports.length = 0;
  await view.load({ url: `${site.origin}/report.txt` });
  await waitFor('the download', () => reports.some(({ type }) => type === 'downloaded'));
  const { url } = await waitFor('the address', () => reports.find((report) => report.type === 'navigated'));
  assert.equal(url, `${site.origin}/`);
});

test('a page that downloads without end gets ten files and one refusal, until the next click', async () => {
  await using form = await showForm();
  const { view, reports } = form;
  const count = (wanted: ViewReport['type']) => reports.filter(({ type }) => type === wanted).length;
  await view.evaluate(`setInterval(() => {
    Object.assign(document.createElement('a'), { href: 'data:,x', download: 'many.txt' }).click();
  }, 50); 0`);
  // The page goes on asking every 50 ms, yet the refusals after the first are not reported.
  await waitFor('the refusal', () => count('download-failed') === 1);
  await waitFor('ten files', () => count('downloaded') === 10);
  // The press sets the view's count back to zero, so the total can grow from 10 to 20.
  await view.sendInput(CLICK);
  await waitFor('the second refusal', () => count('download-failed') === 2);
  await waitFor('ten more', () => count('downloaded') === 20);
});
