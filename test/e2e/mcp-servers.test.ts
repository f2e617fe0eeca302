import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import type { McpServer } from '../../src/common/records/mcp.ts';
import { startApplication } from '../support/application.ts';
import { MCP_SERVER_PATH } from '../support/mcp-server.ts';
import { startOAuthMcpServer } from '../support/oauth-mcp-server.ts';
import { startProviderStub } from '../support/provider-stub.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const EVERYTHING = fileURLToPath(import.meta.resolve('@modelcontextprotocol/server-everything/dist/index.js'));
const KEY = 'a-key-that-stays-hidden';

const [remote, stub] = await Promise.all([startOAuthMcpServer(), startProviderStub()]);
const home = createTemporaryFolder();
const app = await startApplication({ env: { ...remote.env, CLAUDE_CONFIG_DIR: home.path } });
const { page } = app;
after(async () => {
  await Promise.all([app.stop(), stub.stop()]);
  remote[Symbol.dispose]();
  home.remove();
});
await page.setViewportSize({ width: 1200, height: 900 });
await app.backend.call('POST', '/api/providers', stub.provider);
// The host has entered its own servers, and these tests begin with none.
for (const { id } of await app.backend.call<McpServer[]>('GET', '/api/mcp/servers')) {
  await app.backend.call('DELETE', `/api/mcp/servers/${id}`);
}
await page.reload();

const main = page.locator('main');
const dialog = page.getByRole('dialog');
const row = (name: string) => main.getByRole('listitem', { name, exact: true });
const button = (name: string, scope = main) => scope.getByRole('button', { name, exact: true });
const choose = (name: string) => page.getByRole('menuitem', { name }).click();

async function paste(mcpServers: object): Promise<void> {
  await dialog.getByRole('textbox').fill(JSON.stringify({ mcpServers }));
  await button('Confirm', dialog).click();
}

test('a question about unsaved words goes when they have been saved meanwhile', async () => {
  await app.visit('/settings/tools');
  await button('Add MCP').click();
  await choose('Import from JSON');
  const release = Promise.withResolvers<void>();
  await page.route('**/api/mcp/servers**', async (route) => {
    if (route.request().method() === 'POST') await release.promise;
    await route.continue();
  });
  await paste({ slow: { command: process.execPath, args: [MCP_SERVER_PATH] } });
  await page.keyboard.press('Escape');
  const question = page.getByRole('dialog', { name: 'Unsaved Changes' });
  await question.waitFor();
  release.resolve();
  await row('slow').waitFor();
  await question.waitFor({ state: 'detached' });
  await page.unrouteAll({ behavior: 'wait' });
  for (const { id } of await app.backend.call<McpServer[]>('GET', '/api/mcp/servers')) {
    await app.backend.call('DELETE', `/api/mcp/servers/${id}`);
  }
  await page.reload();
});

test('pasted servers are saved and checked, and their results outlast the page', async () => {
  await app.visit('/settings/tools');
  await main.getByText('No MCP servers found').waitFor();
  await button('Add MCP').click();
  await choose('Import from JSON');
  await paste({ broken: {} });
  await dialog.getByText('broken: HTTP and SSE MCP servers require').waitFor();
  await paste({ keyed: { url: remote.url, headers: { Authorization: `Bearer \${input:key}` } } });
  await page.getByText(`keyed: Write the value itself in place of "\${input:key}".`).waitFor();
  await paste({
    everything: { command: process.execPath, args: [EVERYTHING], env: { FRUIT_KEY: KEY } },
    missing: { command: '/no/such/uvx' },
    private: { url: remote.url },
  });
  await button('Login required', row('private')).waitFor();
  await button('Manual check passed', row('everything')).waitFor();
  await button('Check MCP Availability', row('missing')).click();
  await page.getByText('missing: Command /no/such/uvx was not found. Install uv').waitFor();

  await page.reload();
  await button('Failed', row('missing')).waitFor();
  await button('everything').click();
  await row('everything').getByText('get-env', { exact: true }).waitFor();
});

test('Login opens the browser, once more when its page was closed, and then the tools appear', async () => {
  remote.pagesToClose = 1;
  await button('Login', row('private')).click();
  await waitFor('the page to be closed', () => remote.pagesToClose === 0);
  await button('Login', row('private')).click();
  await page.getByText('private: Connection test successful').waitFor();
  await button('private').click();
  await row('private').getByText('whoami').waitFor();
});

test('an edit keeps a key and shows it only when asked, and a chat uses the server', async () => {
  await button('More', row('everything')).click();
  await choose('Edit');
  await dialog.getByText('••••••••dden').waitFor();
  await button('Confirm', dialog).click();
  await page.getByText('Import successful').waitFor();
  await dialog.waitFor({ state: 'detached' });
  await button('More', row('everything')).click();
  await choose('Edit');
  await button('Show', dialog).click();
  await dialog.getByText(KEY).waitFor();
  await button('Cancel', dialog).click();

  await app.visit('/guid');
  await page.getByTestId('guid-add-menu').click();
  await page.getByRole('menuitemcheckbox', { name: 'everything' }).click();
  await page.keyboard.press('Escape');
  stub.reply({ toolCalls: [{ name: 'mcp__everything__get-env', input: {} }] });
  await main.getByRole('textbox').fill('What is in your environment?');
  await page.keyboard.press('Enter');
  await main.getByRole('button', { name: /allow once/i }).click();
  await waitFor("the tool's answer", () => JSON.stringify(stub.requests.at(-1)?.body).includes(KEY));

  for (const _ of 'ab') {
    await button('Add files').press('Enter');
    await page.locator('[role="menuitem"]:focus').press('Enter');
    await page.locator('[role="menuitem"]:focus', { hasText: 'everything' }).press('Enter');
    await page.getByRole('menu').waitFor({ state: 'detached' });
  }

  await button('Add files').click();
  await page.getByRole('menuitem', { name: 'Selected MCP' }).hover();
  await choose('Open Tools settings');
  await button('Add MCP').waitFor();
});

test("Claude's servers are taken over, and one is deleted again", async () => {
  const words = { command: process.execPath, args: [MCP_SERVER_PATH] };
  writeFiles(home.path, { '.claude.json': JSON.stringify({ mcpServers: { missing: words, words } }) });
  await button('Add MCP').click();
  await choose('One-Click Import');
  await button('Next', dialog).click();
  await dialog.getByText('Already imported').waitFor();
  await button('Import', dialog).click();
  await dialog.getByText('Imported 1 MCP server').waitFor();
  await button('Confirm', dialog).click();
  await dialog.waitFor({ state: 'detached' });
  await button('Manual check passed', row('words')).waitFor();

  // Another window was quicker.
  const saved = (await app.backend.call<McpServer[]>('GET', '/api/mcp/servers')).find(({ name }) => name === 'words');
  await app.backend.call('DELETE', `/api/mcp/servers/${saved?.id}`);
  await button('More', row('words')).click();
  await choose('Delete');
  await button('Confirm', dialog).click();
  await row('words').waitFor({ state: 'detached' });
});

test("a connector is saved with its key, and an extension's server can only be looked at", async () => {
  // Nothing may leave this machine.
  await page.route('**/api/mcp/test-connection', (route) => route.fulfill({ json: { data: { success: true } } }));
  const data = [{ id: 7, name: 'From an extension', transport: { type: 'http', url: remote.url } }];
  await page.route('**/api/extensions/mcp-servers', (route) => route.fulfill({ json: { data } }));
  await app.visit('/skills/connectors');
  await button('Add', row('Baidu Maps')).click();
  await dialog.getByLabel('API Key / Token').and(page.locator(':focus')).waitFor();
  // The rest of a double click, which lands beside the panel.
  await page.mouse.move(300, 400);
  for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 });
  await dialog.getByLabel('API Key / Token').fill(KEY);
  await button('Connect and check', dialog).click();
  await page.getByText('Baidu Maps: Connection test successful').waitFor();
  await row('From an extension').waitFor();
  assert.equal(await button('Check MCP Availability', row('From an extension')).count(), 0);

  const stored = JSON.stringify(await app.backend.call<McpServer[]>('GET', '/api/mcp/servers'));
  assert.ok(stored.includes('?ak=••••') && !stored.includes(KEY));
  await main.getByText('Browse plugins').click();
  await button('Manage', row('Baidu Maps')).waitFor();
});
