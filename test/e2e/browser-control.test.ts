import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chromium } from 'playwright-core';
import type { McpServer } from '../../src/common/records/mcp.ts';
import type { ModelProvider } from '../../src/common/records/provider.ts';
import { startApplication } from '../support/application.ts';
import { driveBrowser } from '../support/browser-panel.ts';
import { callHost } from '../support/host-calls.ts';
import { STUB_MODEL, startProviderStub } from '../support/provider-stub.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';
import { ROW_HEIGHT, startWebSite } from '../support/web-site.ts';

const WAIT_FOR_USER = `async () => {
  while (document.querySelector('input').value !== 'graces') await new Promise(requestAnimationFrame);
}`;

const use = (tool: string, input = {}) => ({ toolCalls: [{ name: `mcp__kestui-browser__${tool}`, input }] });

test('once switched on, an agent fills a form in the tab that the user sees, and finds no other page', async () => {
  using folder = createTemporaryFolder();
  using site = await startWebSite();
  using stub = await startProviderStub();
  {
    await using first = await startApplication({ userDataDir: folder.path });
    await first.visit('/settings/system');
    await first.page.getByLabel('Let the agent use the in-app browser').click();
    await first.page.getByText('This setting takes effect after you restart the app.').waitFor();
  }

  await using app = await startApplication({ userDataDir: folder.path });
  const browser = await driveBrowser(app);
  const provider = await app.backend.call<ModelProvider>('POST', '/api/providers', stub.provider);
  const server = await waitFor('the built-in server', async () =>
    (await app.backend.call<McpServer[]>('GET', '/api/mcp/servers')).find(({ name }) => name === 'kestui-browser'),
  );
  const assistant = { id: 'generated-kestrix', conversation_overrides: { permission: 'yolo', mcp_ids: [server.id] } };
  await browser.view.open(assistant.id, { assistant, model: { provider_id: provider.id, model: STUB_MODEL } });
  stub.reply({ text: `[the site](${site.origin})` });
  await browser.view.send('Where do I sign in?');
  await browser.view.messages.getByRole('link', { name: 'the site' }).click();
  await browser.waitForTitle('Sign in');
  await browser.openTab(`${site.origin}/other`, 'Other');
  await browser.tab('Sign in').click();
  await browser.view.waitUntilIdle();

  stub.reply(use('list_pages'), use('take_snapshot'), { text: 'Listed.' });
  await browser.view.send('Which pages are there?');
  await browser.view.messages.getByText('Listed.').waitFor();
  const [list = '', snapshot = ''] = stub.requests.slice(-2).map(({ body }) => JSON.stringify(body.messages?.at(-1)));
  assert.deepEqual(list.match(/\d+: [^(]*\([^)]*\)/g), [`1: Sign in (${site.origin}/)`]);
  await browser.view.waitUntilIdle();

  stub.reply(
    use('fill', { uid: /uid=(\S+) textbox/.exec(snapshot)?.[1], value: 'grace' }),
    use('evaluate_script', { function: WAIT_FOR_USER }),
    use('click', { uid: /uid=(\S+) button/.exec(snapshot)?.[1] }),
    { text: 'Signed in.' },
  );
  await browser.view.send('Sign me in');
  await site.takeNote('typed grace');
  const dot = browser.panel.getByTitle('The agent is operating this tab').first();
  await dot.waitFor();
  await browser.clickAt(250, ROW_HEIGHT / 2);
  await app.page.keyboard.type('s');
  await browser.waitForTitle('Account of graces');
  await browser.view.messages.getByText('Signed in.').waitFor();
  await dot.waitFor({ state: 'detached' });

  const { port } = Object(await callHost(app.page, 'app.get-cdp-status')).data;
  await using outsider = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const pages = outsider.contexts().flatMap((context) => context.pages());
  assert.deepEqual(await Promise.all(pages.map((page) => page.title())), ['Account of graces']);
  const windowId = Number(/Main window created \(id=(\d+)\)/.exec(app.getOutput())?.[1]);
  const refusal = await callHost(app.page, 'app.report-browser-webcontents-id', { webContentsId: windowId });
  assert.match(Object(refusal).msg, /^Refusing to attach to webContents of type "window"/);

  await browser.openChat({});
  await waitFor('the page to be out of reach from another conversation', async () => {
    const [target] = Object(await (await fetch(`http://127.0.0.1:${port}/json/list`)).json());
    return target.url === 'about:blank';
  });
});
