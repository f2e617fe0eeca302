import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { ManagedAgent } from '../../src/common/records/agent.ts';
import type { ModelProvider } from '../../src/common/records/provider.ts';
import { joinArguments } from '../../src/renderer/pages/settings/agents/arguments.ts';
import { startApplication } from '../support/application.ts';
import { STUB_KEY, STUB_MODEL, STUB_REASONING_MODEL, startProviderStub } from '../support/provider-stub.ts';
import { SCRIPTED_AGENT } from '../support/scripted-conversation.ts';
import { waitFor } from '../support/wait-for.ts';

const [app, stub] = await Promise.all([startApplication(), startProviderStub()]);
const { page } = app;
after(() => Promise.all([app.stop(), stub.stop()]));
await page.setViewportSize({ width: 1200, height: 900 });

const dialog = page.getByRole('dialog');
const button = (name: string, scope = page.locator('body')) => scope.getByRole('button', { name, exact: true });
const option = (title: string) => page.locator('.ant-select-dropdown:visible').getByTitle(title, { exact: true });
const readSettings = () => app.backend.call<Record<string, unknown>>('GET', '/api/settings/client');
const listProviders = () => app.backend.call<ModelProvider[]>('GET', '/api/providers');

async function openTab(name: string): Promise<void> {
  await app.visit('/settings/account');
  await button(name, page.locator('aside')).click();
  await page.getByRole('heading', { name, level: 1 }).waitFor();
}

async function finishDialog(buttonName: string): Promise<void> {
  await button(buttonName, dialog).click();
  await dialog.waitFor({ state: 'detached' });
}

test('a first provider is added from its own list of models, after a wrong key and a sloppy address', async () => {
  await page.locator('main').getByRole('textbox').waitFor();
  await openTab('Model');
  await button('Add Model').click();
  await button('Save', dialog).click();
  await dialog.getByText('Please enter API Key').waitFor();

  await dialog.getByLabel('Model Platform').click();
  await option('Custom (OpenAI Compatible)').click();
  await dialog.getByLabel('API Endpoint').fill(new URL(stub.provider.base_url).origin);
  await dialog.getByLabel('API Key').fill('wrong');
  await dialog.getByLabel('Model Name').click();
  await dialog.getByText('HTTP 401').waitFor();

  await dialog.getByLabel('API Key').fill(STUB_KEY);
  await dialog.getByLabel('Model Name').click();
  await option(STUB_MODEL).click();
  await option(STUB_REASONING_MODEL).click();
  await finishDialog('Save');

  await page.getByRole('switch', { name: STUB_MODEL }).waitFor();
  assert.partialDeepStrictEqual(await listProviders(), [{ base_url: stub.provider.base_url }]);

  // The home page had loaded its empty list before.
  await page.getByText('Back to Chat').click();
  await page.locator('main').getByRole('textbox').waitFor();
  await page.getByText(STUB_MODEL).waitFor();
});

test('Enter adds the model whose whole name was typed, or else the one that it begins', async (t) => {
  const other = await startProviderStub({ models: ['gpt-5-mini', 'gpt-5'] });
  t.after(other.stop);
  await openTab('Model');
  await button('Add Model').click();
  await dialog.getByLabel('API Endpoint').fill(other.baseUrl);
  await dialog.getByLabel('API Key').fill(STUB_KEY);
  await dialog.getByLabel('Model Name').click();
  await option('gpt-5-mini').waitFor();
  await page.keyboard.type('gpt-5');
  await page.keyboard.press('Enter');
  await page.keyboard.type('gpt-5-m');
  await page.keyboard.press('Enter');
  await finishDialog('Save');
  const added = (await listProviders()).find(({ base_url }) => base_url === other.baseUrl);
  assert.deepEqual(added?.models, ['gpt-5', 'gpt-5-mini']);
  await app.backend.call('DELETE', `/api/providers/${added?.id}`);
});

test('a saved key never comes back to the window, and still serves after an edit', async () => {
  await openTab('Model');
  await page.reload();
  await button('Edit Model Platform').click();
  const shownKey = await dialog.getByLabel('API Key').inputValue();
  assert.ok(shownKey !== '' && !(shownKey + (await page.content())).includes(STUB_KEY));
  await dialog.getByLabel('Platform Name').fill('Renamed');
  await finishDialog('Save');

  const card = page.getByRole('region', { name: 'Renamed' });
  await button('Health Check', card).first().click();
  await card.getByText('Latency').waitFor();
  assert.partialDeepStrictEqual(stub.requests.at(-1), { key: STUB_KEY, body: { model: STUB_MODEL } });
});

test('who tabs to a saved key types the new one in its place, not before it', async () => {
  const key = dialog.getByLabel('API Key');
  await button('Edit Model Platform').click();
  await dialog.getByRole('checkbox', { name: 'Full URL' }).press('Tab');
  await page.keyboard.type(STUB_KEY.slice(0, 3));
  // As when the rest is looked up in another window.
  await key.evaluate((field) => {
    field.blur();
    field.focus();
  });
  await page.keyboard.type(STUB_KEY.slice(3));
  assert.equal(await key.inputValue(), STUB_KEY);
  await key.press('Tab');
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.type(STUB_KEY);
  assert.equal(await key.inputValue(), STUB_KEY);
  await finishDialog('Save');
});

test('what another window changes at a provider shows here, and an edit that was open leaves it alone', async () => {
  const draft = { ...stub.provider, id: 'shared', name: 'Shared', models: ['first'] };
  await app.backend.call('POST', '/api/providers', draft);
  const card = page.getByRole('region', { name: 'Shared' });
  await button('Edit Model Platform', card).click();
  await app.backend.call('PUT', '/api/providers/shared', { models: ['first', 'second'] });
  await card.getByText('2 models').waitFor();
  await dialog.getByLabel('Platform Name').fill('Shared by two');
  await finishDialog('Save');
  const saved = (await listProviders()).find(({ id }) => id === 'shared');
  assert.deepEqual([saved?.name, saved?.models], ['Shared by two', ['first', 'second']]);
  await app.backend.call('DELETE', '/api/providers/shared');
  await card.waitFor({ state: 'detached' });
});

test('two models that are switched off in one moment both stay off', async () => {
  await page.locator('li [role="switch"]').evaluateAll((switches) => {
    for (const element of switches) if (element instanceof HTMLElement) element.click();
  });
  await waitFor('both switches', async () => (await page.getByRole('switch', { checked: false }).count()) === 2);
  assert.deepEqual((await listProviders())[0]?.model_enabled, { [STUB_MODEL]: false, [STUB_REASONING_MODEL]: false });
});

test('a custom agent is tried, saved and tested, and an edit keeps its secret', async () => {
  const findSaved = async () =>
    (await app.backend.call<ManagedAgent[]>('GET', '/api/agents/management')).find(({ custom_agent_id: id }) => id);
  await openTab('Agents');
  await button('Add Custom Agent').click();
  await dialog.getByLabel('Display Name').fill('Mine');
  await dialog.getByLabel('Command').fill(join(app.userDataDir, 'nothing'));
  await button('Test Connection', dialog).click();
  await dialog.getByText('Failed to prepare the CLI command.').waitFor();

  await dialog.getByLabel('Command').fill(SCRIPTED_AGENT.command);
  await dialog.getByLabel('Arguments').fill(joinArguments(SCRIPTED_AGENT.args));
  await button('Add Variable').click();
  await dialog.getByLabel('KEY').fill('TOKEN');
  await dialog.getByLabel('value').fill('a-long-secret-token-7391');
  await finishDialog('Save & Test');
  const row = page.getByRole('listitem', { name: 'Mine' });
  await row.getByText('Available', { exact: true }).waitFor();

  await button('Edit Custom Agent', row).click();
  assert.equal(await dialog.getByLabel('value').inputValue(), '');
  await button('Test Connection', dialog).click();
  await dialog.getByText('Connection successful!').waitFor();
  await finishDialog('Save & Test');
  assert.match((await findSaved())?.env?.TOKEN ?? '', /^\W+7391$/);

  await button('Delete Custom Agent', row).click();
  await finishDialog('Delete');
  assert.equal(await findSaved(), undefined);
});

test('an own theme shows at once and after a reload, and deleting it leads back to light', async () => {
  const waitForAccent = (color: string) =>
    page.waitForFunction((wanted) => getComputedStyle(document.body).getPropertyValue('--primary') === wanted, color);
  await openTab('Appearance');
  await button('Add Theme').click();
  assert.ok(await button('Save', dialog).isDisabled());
  await dialog.getByLabel('Name').fill('Sea');
  await dialog.getByLabel('CSS Code').fill(':root { --primary: teal }');
  await finishDialog('Save');
  await waitForAccent('teal');

  await page.reload();
  await button('Edit Theme').click();
  await dialog.getByLabel('CSS Code').fill(':root { --primary: navy }');
  await finishDialog('Save');
  await waitForAccent('navy');

  await button('Delete').click();
  await finishDialog('Delete');
  await page.getByRole('button', { name: 'Light', pressed: true }).waitFor();
  assert.deepEqual((await readSettings())['theme.userThemes'], []);
});

test('Escape leads out of a dialog whose saving is never answered', async () => {
  await openTab('Appearance');
  await button('Add Theme').click();
  await dialog.getByLabel('Name').fill('Lost');
  const sent = page.waitForRequest((request) => request.method() === 'PUT');
  await page.route('**/api/settings/client', () => {}, { times: 1 });
  await button('Save', dialog).click();
  await sent;
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  await page.reload();
});

test('a time-out is stored within its limits, and a switch that cannot be stored goes back', async () => {
  await openTab('System');
  const timeout = page.getByLabel('LLM Prompt Timeout');
  await timeout.fill('99999');
  await timeout.press('Enter');
  await waitFor('the stored time-out', async () => (await readSettings())['acp.promptTimeout'] === 3600);
  assert.equal(await timeout.inputValue(), '3600');

  await page.route('**/api/settings/client', (route) => route.fulfill({ status: 500 }), { times: 1 });
  await page.getByRole('switch', { name: 'Notifications' }).click();
  await page.getByText('Failed to save').waitFor();
  assert.ok(await page.getByRole('switch', { name: 'Notifications' }).isChecked());
});

test('a chosen language turns the page round and is stored', async () => {
  await openTab('System');
  await page.getByLabel('Language').click();
  await option('فارسی').click();
  await page.locator('html[lang="fa-IR"][dir="rtl"]').waitFor();
  await waitFor('the stored language', async () => (await readSettings()).language === 'fa-IR');
});
