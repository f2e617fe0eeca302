import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { Assistant, AssistantDetail } from '../../src/common/records/assistant.ts';
import { startApplication } from '../support/application.ts';
import { doubleClickFirst } from '../support/double-click.ts';
import { STUB_MODEL, startProviderStub } from '../support/provider-stub.ts';
import { waitFor } from '../support/wait-for.ts';

const [app, stub] = await Promise.all([startApplication(), startProviderStub()]);
const { page } = app;
after(() => Promise.all([app.stop(), stub.stop()]));
await page.setViewportSize({ width: 1200, height: 900 });
await app.backend.call('POST', '/api/providers', stub.provider);
await page.reload();

const main = page.locator('main');
const button = (name: string) => main.getByRole('button', { name, exact: true });
const rules = main.getByRole('textbox', { name: 'Rules' });
const listAssistants = () => app.backend.call<Assistant[]>('GET', '/api/assistants');
const named = async (name: string) => (await listAssistants()).filter((one) => one.name === name);
const readDetail = (id: string, locale = 'en-US') =>
  app.backend.call<AssistantDetail>('GET', `/api/assistants/${id}?locale=${locale}`);
const readOrder = async () =>
  (await app.backend.call<Record<string, string[]>>('GET', '/api/settings/client'))['assistants.enabledOrder'];

async function choose(field: string, option: string): Promise<void> {
  await main.getByRole('combobox', { name: field, exact: true }).click();
  await page.locator('.ant-select-item-option:visible').filter({ hasText: option }).first().click();
}

async function openList(): Promise<void> {
  await app.visit('/settings/system');
  await page.getByRole('heading', { name: 'System', level: 1 }).waitFor();
  await app.visit('/assistants');
  await main.getByRole('tab', { name: 'Enabled' }).waitFor();
}

test('a new assistant is made once although its rules failed to save, and its chats obey them', async () => {
  await openList();
  await button('Create Assistant').click();
  await page.getByRole('menuitem', { name: 'Create manually' }).click();
  const name = main.getByLabel('Name', { exact: true });
  await name.and(page.locator(':focus')).waitFor();
  await button('Create').click();
  await page.getByText('Name is required').waitFor();

  await name.fill('Grocer');
  await choose('Agent', 'Orvel Rure');
  await choose('Model', STUB_MODEL);
  await button('Add').click();
  await page.keyboard.type(' Price a pear ');
  await page.keyboard.press('Enter');
  await rules.fill('End every reply with BANANA');
  await page.route('**/assistant-rule/write', (route) => route.abort(), { times: 1 });
  await button('Create').click();
  await page.getByText(/^Failed: ./).waitFor();
  await button('Save').click();
  await page.getByText('Created successfully').waitFor();

  const [grocer, ...twins] = await named('Grocer');
  assert.deepEqual(twins, []);
  assert.partialDeepStrictEqual(await readDetail(grocer?.id ?? '', 'fa-IR'), {
    rules: { content: 'End every reply with BANANA' },
    prompts: { recommended: ['Price a pear'] },
    defaults: { model: { mode: 'fixed', value: STUB_MODEL } },
  });

  stub.reply({ text: 'Two coins. BANANA' });
  await main.getByRole('listitem').filter({ hasText: 'Grocer' }).getByRole('button', { name: 'Chat' }).click();
  await main.getByText('Price a pear').click();
  await main.getByRole('textbox').press('Enter');
  await main.getByText('Two coins.').waitFor();
  assert.match(JSON.stringify(stub.requests.at(-1)?.body.messages), /End every reply with BANANA/);
});

test('a half-made assistant outlives a look at another page, and is thrown away only after a question', async () => {
  const question = page.getByRole('dialog', { name: 'Unsaved Changes' });
  await openList();
  await button('Create Assistant').click();
  await page.getByRole('menuitem', { name: 'Create manually' }).click();
  await rules.fill('Forty lines of rules');
  await page.getByRole('button', { name: 'Scheduled Tasks' }).click();
  await button('New task').click();
  await page.getByRole('menuitem', { name: 'Create manually' }).click();
  const prompt = page.getByRole('dialog').getByLabel('Prompt');
  await prompt.fill('Read all the news');
  await page.keyboard.press('Escape');
  await question.locator('button:focus').waitFor();
  await page.keyboard.press('Space');
  await question.waitFor({ state: 'detached' });
  assert.equal(await prompt.inputValue(), 'Read all the news');

  await page.evaluate(() => history.back());
  await question.getByRole('button', { name: 'Continue Editing' }).click();
  await question.waitFor({ state: 'detached' });
  assert.equal(await prompt.inputValue(), 'Read all the news');
  await waitFor('the page', () => app.currentRoute() === '/scheduled');
  await page.evaluate(() => history.back());
  await question.getByRole('button', { name: 'Confirm Exit' }).click();
  await prompt.waitFor({ state: 'detached' });
  await waitFor('the page before', () => app.currentRoute() !== '/scheduled');

  await page.getByRole('button', { name: 'Assistants', exact: true }).click();
  await waitFor('the rules', async () => (await rules.inputValue()) === 'Forty lines of rules');
  await button('Cancel').click();
  await question.getByRole('button', { name: 'Confirm Exit' }).click();
  await main.getByRole('tab', { name: 'My Assistants' }).waitFor();
});

test('an assistant whose detail could not be loaded cannot be saved', async () => {
  await openList();
  await page.route('**/api/assistants/*locale=*', (route) => route.abort(), { times: 1 });
  await button('Grocer').click();
  await button('Retry').waitFor();
  assert.ok(await button('Save').isDisabled());
  await button('Retry').click();
  await waitFor('the rules', async () => (await rules.inputValue()).includes('BANANA'));
});

test('what was written for an assistant that was deleted elsewhere can be saved as a new one', async () => {
  const { id } = await app.backend.call<Assistant>('POST', '/api/assistants', { name: 'Fleeting' });
  await page.reload();
  await openList();
  await button('Fleeting').click();
  await rules.fill('An hour of work');
  await app.backend.call('DELETE', `/api/assistants/${id}`);
  await button('Save').click();
  await page.getByText('The selected assistant is no longer available').waitFor();
  await button('Create').click();
  // Who comes back before all is saved finds the editor, and not the list.
  await main.getByRole('tab', { name: 'My Assistants' }).waitFor();
  const again = await waitFor('the new one', async () => (await named('Fleeting'))[0]);
  await waitFor('its rules', async () => (await readDetail(again.id)).rules.content === 'An hour of work');
  await app.backend.call('DELETE', `/api/assistants/${again.id}`);
});

test('saving an official assistant sends only what was changed, so its name still follows the language', async () => {
  const official = (await listAssistants()).find(({ source }) => source === 'builtin');
  assert.ok(official);
  const before = await readDetail(official.id, 'de-DE');
  await openList();
  await button(official.name).click();
  await main.getByLabel('Description').click();
  await main.getByLabel('Description').fill('My own words');
  const request = page.waitForRequest((one) => one.method() === 'PUT' && one.url().includes('/api/assistants/'));
  await button('Save').click();
  const sent = await request;
  assert.deepEqual(sent.postDataJSON(), { id: official.id, description: 'My own words' });
  // That of the test before may still be there.
  await sent.response();
  await page.getByText('Saved successfully').last().waitFor();
  const { profile } = await readDetail(official.id, 'de-DE');
  assert.deepEqual([profile.name_i18n, profile.description], [before.profile.name_i18n, 'My own words']);
});

test("editing a text does not put the product's name in place of the user's own words", async () => {
  const draft = { name: 'Birder', description: 'Knows the Kest', recommended_prompts: ['Ask Kestrix', 'Other'] };
  const { id } = await app.backend.call<Assistant>('POST', '/api/assistants', draft);
  await page.reload();
  await openList();
  await button('Birder').click();
  await main.getByLabel('Description').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' well');
  await main.getByRole('listitem').filter({ hasText: 'Other' }).getByRole('button', { name: 'Delete' }).click();
  await button('Save').click();
  await page.getByText('Saved successfully').waitFor();
  const { profile, prompts } = await readDetail(id);
  assert.deepEqual([profile.description, prompts.recommended], ['Knows the Kest well', ['Ask Kestrix']]);
  await app.backend.call('DELETE', `/api/assistants/${id}`);
  await page.reload();
});

test('saving takes along the prompt that is still being typed', async () => {
  const draft = { name: 'Prompter', recommended_prompts: ['One', 'Two'] };
  const { id } = await app.backend.call<Assistant>('POST', '/api/assistants', draft);
  await page.reload();
  await openList();
  await button('Prompter').click();
  await main.getByRole('listitem').filter({ hasText: 'One' }).getByRole('button', { name: 'Edit' }).click();
  await page.keyboard.press('End');
  await page.keyboard.type(' pear');
  await main.getByRole('button', { name: 'Add', exact: true }).first().click();
  await page.keyboard.type('Three');
  await page.getByText('Unsaved Changes').waitFor();
  await button('Save').click();
  await page.getByText('Saved successfully').waitFor();
  assert.deepEqual((await readDetail(id)).prompts.recommended, ['One pear', 'Two', 'Three']);
  await app.backend.call('DELETE', `/api/assistants/${id}`);
  await page.reload();
});

test('the order follows the keyboard, a switch that fails puts it back, and one switched on again comes last', async () => {
  const [grocer] = await named('Grocer');
  const names = () => main.getByRole('switch').evaluateAll((all) => all.map((one) => one.ariaLabel));
  await openList();
  const place = (await names()).indexOf('Grocer');
  await button('Drag to reorder: Grocer').press('Space');
  await page.getByText('was moved over').waitFor({ state: 'attached' });
  await page.keyboard.press('ArrowUp');
  await page.getByText(/over droppable area generated/).waitFor({ state: 'attached' });
  await page.keyboard.press('Space');
  await waitFor('the saved order', async () => (await readOrder())?.indexOf(grocer?.id ?? '') === place - 1);

  const order = await readOrder();
  const grocerSwitch = main.getByRole('switch', { name: 'Grocer' });
  await page.route('**/state', (route) => route.abort(), { times: 1 });
  const failed = page.waitForEvent('requestfailed');
  await grocerSwitch.click();
  await failed;
  await waitFor('the old order', async () => (await readOrder())?.join() === order?.join());

  await main.getByRole('tab', { name: 'My Assistants' }).click();
  await grocerSwitch.click();
  await waitFor('it to be off', async () => (await named('Grocer'))[0]?.enabled === false);
  await grocerSwitch.click();
  await waitFor('the last place', async () => (await readOrder())?.at(-1) === grocer?.id);
});

test('a double click switches off one assistant, not the next one too', async () => {
  await openList();
  await main.getByRole('tab', { name: 'Enabled' }).click();
  const switches = main.getByRole('switch');
  const count = await switches.count();
  const id = (await listAssistants()).find(({ name }) => name === 'Orvel Rure')?.id;
  await doubleClickFirst(switches);
  await waitFor('it to be off', async () => (await listAssistants()).some((one) => one.id === id && !one.enabled));
  assert.equal(await switches.count(), count - 1);
  await app.backend.call('PATCH', `/api/assistants/${id}/state`, { enabled: true });
});

test('a switch that the backend has yet to hear of stays as it is while the list is read again', async () => {
  await openList();
  await main.getByRole('tab', { name: 'Official' }).click();
  const heard = Promise.withResolvers<void>();
  const isOn = (name: string) => main.getByRole('switch', { name }).isChecked();
  await page.route('**/state', (route) => heard.promise.then(() => route.continue()), { times: 1 });
  const sent = page.waitForRequest('**/state');
  await main.getByRole('switch', { name: 'Cowork' }).click();
  await sent;
  const read = page.waitForResponse('**/api/assistants');
  await main.getByRole('switch', { name: 'File Planner' }).click();
  await (await read).finished();
  await page.waitForTimeout(100);
  assert.deepEqual([await isOn('Cowork'), await isOn('File Planner')], [false, false]);
  heard.resolve();
  await waitFor('both to be off', async () =>
    (await listAssistants()).every(({ name, enabled }) => !/^(Cowork|File Planner)$/.test(name) || enabled === false),
  );
});

test('a copy of an official assistant has its rules, and only such an own one can be deleted', async () => {
  const official = (await listAssistants()).findLast(({ source, agent }) => source === 'builtin' && agent);
  assert.ok(official);
  const openMenu = (name: string) =>
    main
      .getByRole('listitem')
      .filter({ has: page.getByRole('switch', { name, exact: true }) })
      .getByLabel('More')
      .click();
  await openList();
  await main.getByRole('tab', { name: 'Official' }).click();
  await openMenu(official.name);
  assert.deepEqual(await page.getByRole('menuitem').allTextContents(), ['Settings', 'Duplicate as my assistant']);
  await page.getByRole('menuitem', { name: 'Duplicate' }).click();
  await button('Create').click();
  const copy = await waitFor('the copy', async () => (await named(`${official.name} (Copy)`))[0]);
  await openMenu(copy.name);
  assert.equal((await readDetail(copy.id)).rules.content, (await readDetail(official.id)).rules.content);

  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await waitFor('it to be gone', async () => (await named(copy.name)).length === 0);
});
