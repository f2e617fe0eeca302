import assert from 'node:assert/strict';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { Assistant } from '../../src/common/records/assistant.ts';
import type { ApiConversation } from '../../src/common/records/conversation.ts';
import type { MessagePage } from '../../src/common/records/message.ts';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { listConversations } from '../support/conversations.ts';
import { holdRequests } from '../support/hold-requests.ts';
import { chooseMediaAssistant } from '../support/media-page.ts';
import { createPng } from '../support/media-service.ts';
import { STUB_REASONING_MODEL, startProviderStub } from '../support/provider-stub.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { skillFile } from '../support/skills.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const app = await startApplication();
const { page, visit, currentRoute } = app;
after(() => app.stop());

const input = page.getByTestId('guid-input');
const button = (name: string) => page.getByRole('button', { name, exact: true });
const choice = (name: string) => page.getByRole('menuitemradio', { name });

async function readOpenedConversation(): Promise<ApiConversation> {
  const id = await waitFor('a conversation to open', () => /^\/conversation\/(.+)/.exec(currentRoute())?.[1]);
  return app.backend.call('GET', `/api/conversations/${id}`);
}

async function chooseFolder(path: string): Promise<void> {
  await page.evaluate((recent) => localStorage.setItem('kestui:recent-workspaces', recent), JSON.stringify([path]));
  await page.getByTestId('guid-workspace-picker').click();
  await page.getByRole('menu').getByTitle(path).click();
}

async function openWithScriptedAgent(name: string): Promise<string> {
  const { agent, assistant } = await registerScriptedAgent(app.backend, [], name);
  await app.backend.call('POST', `/api/agents/${agent.id}/health-check`);
  await app.backend.call('PUT', '/api/settings/client', { 'assistants.enabledOrder': [assistant.id] });
  await page.reload();
  await button(name).click();
  return agent.id;
}

async function pasteFile(name: string): Promise<void> {
  await input.evaluate((area, name) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['Text'], name));
    area.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  }, name);
  // The file's name is there before, with the progress of its upload.
  await page.getByLabel(`Remove ${name}`).waitFor();
}

beforeEach(async () => {
  await page.setViewportSize({ width: 1200, height: 800 });
  await app.backend.call('PUT', '/api/settings/client', { 'guid.lastAssistantId': null });
  await visit('/guid');
  await page.reload();
});

test('a first start leads to the model settings, and the text waits until there is a model', async () => {
  await input.fill('What can you do?');
  await input.press('Enter');
  await page.getByRole('alert').filter({ hasText: 'No model configured' }).waitFor();
  assert.deepEqual((await listConversations(app.backend)).items, []);

  await page.getByTestId('guid-model-selector').click();
  await page.getByRole('menuitem', { name: 'Add Model' }).waitFor();
  await page.keyboard.press('Escape');
  await button('Add Model').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await waitFor('the model settings', () => currentRoute() === '/settings/commerce');
  await input.waitFor({ state: 'detached' });

  await visit('/guid');
  assert.equal(await input.inputValue(), 'What can you do?');
});

test('a picture that was removed from what the picture studio is to follow does not come back with the page', async () => {
  async function openStudio(): Promise<void> {
    await page.locator('main').getByRole('button', { name: 'More', exact: true }).click();
    await button('Image Studio').click();
    await page.getByTestId('media-composer').waitFor();
  }
  await input.evaluate(
    (area, bytes) => {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([new Uint8Array(bytes)], 'heron.png', { type: 'image/png' }));
      area.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    },
    [...createPng(64, 48, 1)],
  );
  await page.getByRole('button', { name: /^Remove/ }).waitFor();
  await openStudio();
  await button('Remove Image1').click();
  await button('Orvel Rure').click();
  await input.waitFor();
  await openStudio();
  await page.waitForTimeout(500);
  assert.equal(await button('Remove Image1').count(), 0);
  await button('Orvel Rure').click();
});

test('the engine answers with the model and effort that were chosen', async () => {
  await using stub = await startProviderStub();
  await app.backend.call('POST', '/api/providers', stub.provider);
  await page.reload();
  await page.getByTestId('guid-model-selector').click();
  await choice(STUB_REASONING_MODEL).click();
  await page.getByTestId('runtime-model-trigger').click();
  await page.getByRole('slider').press('End');
  await page.getByRole('slider').press('ArrowLeft');
  await page.keyboard.press('Escape');
  await page
    .getByTestId('runtime-model-trigger')
    .filter({ hasText: `${STUB_REASONING_MODEL} · High` })
    .waitFor();

  await page.keyboard.type('Hello');
  await button('Send').click();
  const { body } = await waitFor('the first message to reach the provider', () => stub.requests[0]);
  // The page of tasks, and the menu of any chat, lead here to schedule one.
  assert.ok(body.tools?.some(({ function: { name } }) => name === 'mcp__scheduled-tasks__create_task'));
  assert.deepEqual([body.model, body.reasoning_effort], [STUB_REASONING_MODEL, 'high']);
  await page.getByText('Hello from the stub.').waitFor();
});

test("an agent's conversation starts with every choice, and is created once", async () => {
  using folder = createTemporaryFolder();
  const transport = { type: 'stdio', command: 'true', args: [], env: { TOKEN: 'very-secret' } };
  await app.backend.call('POST', '/api/mcp/servers', { name: 'Notes', transport });
  await openWithScriptedAgent('Chooser');

  await page.getByTestId('guid-add-menu').click();
  await page.getByRole('menuitemcheckbox', { name: 'Notes' }).click();
  await page.keyboard.press('Escape');
  await page.getByTestId('mode-selector').click();
  await choice('Plan').click();
  await page.getByTestId('runtime-model-trigger').click();
  await button('High').click();
  await page.getByTestId('guid-model-selector').click();
  await choice('Large').click();
  await page.keyboard.press('Escape');
  await chooseFolder(folder.path);

  await input.fill('options');
  await input.evaluate((area) => {
    const enter = () => area.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
    enter();
    enter();
  });
  const { extra, assistant } = await readOpenedConversation();
  await page.getByText('mode=plan model=large thought_level=high').waitFor();
  assert.deepEqual([extra.workspace, extra.mcp_servers], [folder.path, ['Orvel Rure Media Studio', 'Notes']]);
  assert.doesNotMatch(JSON.stringify(extra), /TOKEN|very-secret/);
  assert.equal(
    (await listConversations(app.backend)).items.filter((one) => one.assistant?.id === assistant?.id).length,
    1,
  );

  await button('New Chat').click();
  await page.getByTestId('runtime-model-trigger').filter({ hasText: 'Large · High' }).waitFor();
  assert.equal(await input.inputValue(), '');
  // Begun anew on the page itself, it still takes choices.
  await button('New Chat').click();
  await page.getByTestId('mode-selector').click();
  await choice('Default').click();
  await page.getByTestId('mode-selector').filter({ hasText: 'Default' }).waitFor();
});

test('a conversation that cannot be created says why and keeps the text', async () => {
  using folder = createTemporaryFolder();
  await openWithScriptedAgent('Keeper');
  await chooseFolder(folder.path);
  rmSync(folder.path, { recursive: true });

  await input.fill('Do not lose this');
  await input.press('Enter');
  await page.getByRole('alert').filter({ hasText: folder.path }).waitFor();
  assert.equal(await input.inputValue(), 'Do not lose this');

  await button('Clear').click();
  await input.press('Enter');
  assert.equal((await readOpenedConversation()).name, 'Do not lose this');
});

for (const [menu, opener] of Object.entries({
  'a menu': '[data-testid="guid-workspace-picker"]',
  "a conversation's menu": '[data-history-row] [aria-haspopup="menu"]',
})) {
  test(`${menu} stands still from its first sight on, so that no item slips away under a press`, async () => {
    const places = await page
      .locator(opener)
      .last()
      .evaluate(async (button: HTMLElement) => {
        button.click();
        const seen = new Set<string>();
        for (let frames = 0; frames < 30; frames += seen.size > 0 ? 1 : 0) {
          await new Promise(requestAnimationFrame);
          const place = document.querySelector('[role="menu"]')?.getBoundingClientRect();
          // The menu is measured out of sight.
          if (place && place.top > 0) seen.add(JSON.stringify(place));
        }
        return [...seen];
      });
    assert.equal(places.length, 1, places.join('\n'));
  });
}

test('a menu that closes over the assistants leaves the list of further ones closed', async () => {
  const bar = page.locator('[data-pills]');
  const { x = 0, y = 0, height = 0 } = (await bar.boundingBox()) ?? {};
  await button('Ask for approval').click();
  await choice('Approve for me').waitFor();
  await page.mouse.click(x + 20, y + height / 2);
  await button('Approve for me').waitFor();
  await page.waitForTimeout(500);
  assert.equal(await page.locator('[data-panel]').count(), 0);
  await page.mouse.move(0, 0);
  await bar.hover();
  await page.locator('[data-panel]').waitFor();
});

test('who has only looked at the further assistants writes on after Escape, also in a studio', async () => {
  for (const text of [input, page.getByTestId('media-prompt')]) {
    await text.fill('half a ');
    await page.locator('main').getByRole('button', { name: 'More', exact: true }).click();
    await button('Video Studio').waitFor();
    await page.keyboard.press('Escape');
    await button('Video Studio').waitFor({ state: 'detached' });
    await page.keyboard.type('thought');
    assert.equal(await text.inputValue(), 'half a thought');
    await text.fill('');
    if (text === input) await chooseMediaAssistant(page, 'image-studio');
  }
});

test('what was written with a skill or for an assistant that is gone waits until another is chosen', async () => {
  using folder = createTemporaryFolder();
  writeFileSync(join(folder.path, 'SKILL.md'), skillFile('rhymes'));
  await app.backend.call('POST', '/api/skills/import', { skill_path: folder.path });
  const agentId = await openWithScriptedAgent('Leaver');
  await button('Skills').click();
  await page.getByRole('menuitemcheckbox', { name: 'rhymes' }).click();
  await page.keyboard.press('Escape');
  await input.fill('For your eyes only');
  await app.backend.call('DELETE', '/api/skills/rhymes');
  await input.press('Enter');
  await page.getByRole('alert').filter({ hasText: 'Skill unavailable: rhymes' }).waitFor();
  await button('rhymes').click();
  await page.getByRole('menuitemcheckbox', { name: 'Skill not found' }).click();
  await page.keyboard.press('Escape');

  await app.backend.call('DELETE', `/api/agents/custom/${agentId}`);
  await input.press('Enter');
  await page.getByText('The selected assistant is no longer available').waitFor();
  await input.press('Enter');
  assert.equal(await input.inputValue(), 'For your eyes only');
  await button('Orvel Rure').click();
  await page.getByText('The selected assistant is no longer available').waitFor({ state: 'detached' });
});

test('what waits on the page keeps its assistant and mode, and a new chat starts without all of it, but can bring it back', async () => {
  await openWithScriptedAgent('Planner');
  const mode = page.getByTestId('mode-selector');
  await mode.click();
  await choice('Plan').click();
  await input.fill('Only look at it');
  await visit('/settings/system');
  await input.waitFor({ state: 'detached' });
  await app.backend.call('PUT', '/api/settings/client', { 'guid.lastAssistantId': null });

  await visit('/guid');
  await mode.filter({ hasText: 'Plan' }).waitFor();
  assert.equal(await input.inputValue(), 'Only look at it');
  await visit('/settings/system');
  await input.waitFor({ state: 'detached' });
  await button('Back').click();
  await button('New Chat').click();
  await waitFor('an empty composer', async () => (await input.inputValue()) === '');
  assert.equal(await mode.filter({ hasText: 'Plan' }).count(), 0);

  // The text comes back with what was chosen for it, whoever is chosen by now.
  await page.getByRole('button', { name: 'Planner', pressed: true }).waitFor({ state: 'detached' });
  await button('Bring it back').click();
  await mode.filter({ hasText: 'Plan' }).waitFor();
  assert.equal(await input.inputValue(), 'Only look at it');
  // The next page would find it again.
  await input.fill('');
});

test('a text that is set aside can be had back after a reload, and after another message', async () => {
  await openWithScriptedAgent('Collector');
  await input.fill('A long letter');
  await button('New Chat').click();
  await page.getByText('A long letter', { exact: true }).waitFor();
  await input.fill('hm');
  await page.reload();
  await button('Bring it back').click();
  await waitFor('the first text', async () => (await input.inputValue()) === 'A long letter');
  await page.getByText('hm', { exact: true }).waitFor();
  await input.fill('say sent');
  await input.press('Enter');
  await readOpenedConversation();
  await button('New Chat').click();
  await button('Bring it back').click();
  await waitFor('the second text', async () => (await input.inputValue()) === 'hm');
  assert.equal(await button('Bring it back').count(), 0);
  await input.fill('');
});

test('what a former version has kept of the home page is there after the update', async () => {
  await openWithScriptedAgent('Archivist');
  await page.evaluate(() => {
    const asides = ['A first letter', 'A second letter'].map((input) => ({ draft: { input }, choices: {} }));
    localStorage.setItem('orvel.home-draft', JSON.stringify({ input: 'Half a question', dir: '/old/project' }));
    localStorage.setItem('orvel.home-set-aside', JSON.stringify(asides));
  });
  await page.reload();
  await waitFor('the text on the page', async () => (await input.inputValue()) === 'Half a question');
  await page.getByTestId('guid-workspace-picker').filter({ hasText: 'project' }).waitFor();
  for (const letter of ['A second letter', 'A first letter']) {
    await button('Bring it back').click();
    await waitFor(letter, async () => (await input.inputValue()) === letter);
    await input.fill('');
  }
  await button('Delete').click();
});

test('the words for a picture are set aside by a new chat too, and come back with the studio', async () => {
  await openWithScriptedAgent('Writer');
  const prompt = page.getByTestId('media-prompt');
  await chooseMediaAssistant(page, 'image-studio');
  await prompt.fill('A lighthouse');
  await button('New Chat').click();
  await input.waitFor();
  assert.equal(await input.inputValue(), '');
  await chooseMediaAssistant(page, 'image-studio');
  assert.equal(await prompt.inputValue(), '');

  await button('Bring it back').click();
  await waitFor('the words', async () => (await prompt.inputValue()) === 'A lighthouse');
  await button('Writer').click();
  assert.equal(await input.inputValue(), 'A lighthouse');
  await input.fill('');
});

test('a message that is sent before the page knows the permissions of its assistant does not get more', async () => {
  const agent_id = await openWithScriptedAgent('Loose');
  const permission = { mode: 'fixed', value: 'plan' };
  const draft = { name: 'Careful', agent_id, defaults: { permission } };
  const { id } = await app.backend.call<Assistant>('POST', '/api/assistants', draft);
  await app.backend.call('PUT', '/api/settings/client', { 'assistants.enabledOrder': [id] });
  await page.reload();
  await button('Careful').click();
  await waitFor('the choice to be remembered', async () => {
    const settings = await app.backend.call<Record<string, unknown>>('GET', '/api/settings/client');
    return settings['guid.lastAssistantId'] === id;
  });
  const release = await holdRequests(page, `**/api/assistants/${id}?*`);
  await page.reload();
  await button('Careful').waitFor();
  await input.fill('options');
  await input.press('Enter');
  assert.equal(currentRoute(), '/guid');
  release();
  await page.getByText('mode=plan').waitFor();
  await page.unroute(`**/api/assistants/${id}?*`);

  // Nor when the page could not read the permissions.
  await page.route(`**/api/assistants/${id}?*`, (route) => route.abort());
  await visit('/guid');
  await page.reload();
  await button('Careful').waitFor();
  await input.fill('options');
  await input.press('Enter');
  await page.getByRole('alert').filter({ hasText: 'Connection failed' }).waitFor();
  assert.equal(currentRoute(), '/guid');
  await page.unroute(`**/api/assistants/${id}?*`);
  await input.press('Enter');
  await page.getByText('mode=plan').waitFor();
});

test('a new chat has the permissions that were used last, also when it is begun before the page has asked for them', async () => {
  await openWithScriptedAgent('Tamed');
  await page.getByTestId('mode-selector').click();
  await choice('YOLO').click();
  await input.fill('options');
  await input.press('Enter');
  await page.getByText('mode=yolo').waitFor();
  await page.getByTestId('mode-selector').click();
  await choice('Plan').click();
  await page.getByTestId('mode-selector').filter({ hasText: 'Plan' }).waitFor();

  const release = await holdRequests(page, '**/api/assistants/*?*');
  await button('New Chat').click();
  await input.fill('options');
  await input.press('Enter');
  release();
  await page.getByText('mode=plan').waitFor();
  await page.unroute('**/api/assistants/*?*');
});

test('what is typed while the page of the new conversation still loads goes on there, with no letter missing', async () => {
  await openWithScriptedAgent('Late');
  await page.route('**/*.js', async (route) => {
    await delay(500);
    await route.continue();
  });
  await input.fill('say hello');
  await input.press('Enter');
  const words = 'and-then-tell-me-what-you-have-found-in-the-folder';
  await page.keyboard.type(words, { delay: 40 });
  const composer = driveChatPage(app).input;
  await composer.waitFor();
  await waitFor('the words', async () => (await composer.inputValue()) === words);
  await page.unroute('**/*.js');
});

test('a message whose writer goes on before the page knows its assistant leaves all the same', async () => {
  await openWithScriptedAgent('Patient');
  await page.getByTestId('mode-selector').click();
  await choice('Plan').click();
  await button('New Chat').click();
  const release = await holdRequests(page, '**/api/assistants/*?*');
  const row = (name: string) => page.locator('.orvel-history-row', { hasText: name });
  await visit('/assistants');
  await input.waitFor({ state: 'detached' });
  await visit('/guid');
  await page.getByTestId('mode-selector').click();
  await choice('Plan').click();
  await input.fill('options ; say early');
  await input.press('Enter');
  await button('New Chat').click();
  await waitFor('an empty composer', async () => (await input.inputValue()) === '');
  // As a new start it is no continuation, though it begins like one.
  await input.fill('options ; say early bird');
  await input.press('Enter');
  await visit('/scheduled');
  release();
  await row('say early').nth(1).waitFor();
  await page.waitForTimeout(300);
  assert.equal(currentRoute(), '/scheduled');
  assert.equal(await row('say early').count(), 2);
  // Either may be the first to leave.
  await row('say early').getByText('options ; say early', { exact: true }).click();
  await page.getByText('mode=plan').waitFor();

  await page.unroute('**/api/assistants/*?*');
  const lost = Promise.withResolvers<void>();
  await page.route('**/api/assistants/*?*', (route) => lost.promise.then(() => route.abort()));
  await visit('/guid');
  await input.fill('say never');
  await input.press('Enter');
  await visit('/scheduled');
  await input.waitFor({ state: 'detached' });
  lost.resolve();
  await page.getByRole('alert').filter({ hasText: 'Connection failed' }).waitFor();
  await visit('/guid');
  await waitFor('the words', async () => (await input.inputValue()) === 'say never');
  await page.unroute('**/api/assistants/*?*');
  await input.fill('');
});

test('an assistant that is changed elsewhere changes on the open page, and a message that was quicker is not lost', async () => {
  const agent_id = await openWithScriptedAgent('Distant');
  const { id } = await app.backend.call<Assistant>('POST', '/api/assistants', { name: 'Moving', agent_id });
  await page.locator('main').getByRole('button', { name: 'More', exact: true }).click();
  await button('Moving').click();
  await page.getByTestId('mode-selector').filter({ hasText: 'Default' }).waitFor();
  const defaults = { permission: { mode: 'fixed', value: 'plan' } };
  await app.backend.call('PUT', `/api/assistants/${id}`, { defaults });
  await page.getByTestId('mode-selector').filter({ hasText: 'Plan' }).waitFor();

  await page.route('**/api/assistants**', () => {});
  await app.backend.call('PUT', `/api/assistants/${id}`, { agent_id: 'kestrix' });
  await input.fill('Still there?');
  await input.press('Enter');
  // No model was chosen for this agent, so the words wait there.
  await waitFor('the words', async () => (await driveChatPage(app).input.inputValue()) === 'Still there?');
  await page.unroute('**/api/assistants**');
});

test('a message that is sent before there are assistants leaves when they come', async () => {
  await openWithScriptedAgent('Early');
  const release = await holdRequests(page, '**/api/assistants');
  await page.reload();
  await input.fill('say Good morning');
  await input.press('Enter');
  await page.keyboard.type(' to all');
  release();
  await page.locator('.conversation-messages').getByText('Good morning', { exact: true }).waitFor();
  await waitFor('the next words', async () => (await driveChatPage(app).input.inputValue()) === 'to all');
  await page.unroute('**/api/assistants');
});

for (const arrives of [true, false]) {
  test(`a first message is sent once, though the page is reloaded before its answer (arrived: ${arrives})`, async () => {
    await openWithScriptedAgent(arrives ? 'Quick' : 'Slow');
    const text = `say Sent once, arrived: ${arrives}`;
    const isOnItsWay = Promise.withResolvers<string>();
    await page.route(
      '**/messages',
      async (route) => {
        const { pathname } = new URL(route.request().url());
        if (arrives) await app.backend.call('POST', pathname, route.request().postDataJSON());
        isOnItsWay.resolve(pathname);
      },
      { times: 1 },
    );
    await input.fill(text);
    await input.press('Enter');
    const path = await isOnItsWay.promise;
    await page.getByPlaceholder(text, { exact: true }).waitFor();
    await page.reload();
    assert.equal(await input.inputValue(), '');

    const chat = driveChatPage(app);
    await page.locator('.orvel-history-row', { hasText: text }).click();
    // What has not left waits for the person: after a reload nothing goes by itself.
    if (!arrives) {
      await waitFor('the words', async () => (await chat.input.inputValue()) === text);
      await chat.input.press('Enter');
    }
    await chat.messages.getByText(text.slice(4), { exact: true }).waitFor();
    await waitFor('an empty composer', async () => (await chat.input.inputValue()) === '');
    const { items } = await app.backend.call<MessagePage>('GET', path);
    assert.equal(items.filter(({ position }) => position === 'right').length, 1);
  });
}

test('a first message that is refused says so in its chat, where the words wait with their files', async () => {
  await openWithScriptedAgent('Refuser');
  await pasteFile('calendar.txt');
  const refusal = { status: 400, json: { code: 'BAD_REQUEST', error: 'Too late for today' } };
  await page.route('**/messages', (route) => route.fulfill(refusal), { times: 1 });
  await input.fill('say Then tomorrow');
  await input.press('Enter');
  const chat = driveChatPage(app);
  await chat.messages.getByText('Too late for today').waitFor();
  assert.equal(await chat.input.inputValue(), 'say Then tomorrow');
  await chat.composer.getByText('calendar.txt').waitFor();
  await chat.input.press('Enter');
  await chat.messages.getByText('Then tomorrow', { exact: true }).waitFor();
  await chat.messages.getByText('calendar.txt').waitFor();
  await chat.composer.getByText('calendar.txt').waitFor({ state: 'detached' });
  await waitFor('an empty composer', async () => (await chat.input.inputValue()) === '');
});

test('a conversation whose creation got no answer is opened, and not made twice', async () => {
  await openWithScriptedAgent('Deaf');
  await page.route('**/api/conversations', async (route) => {
    await app.backend.call('POST', '/api/conversations', route.request().postDataJSON());
    await route.abort();
  });
  await input.fill('say Only once');
  await input.press('Enter');
  await page.locator('.conversation-messages').getByText('Only once', { exact: true }).waitFor();
  await page.unroute('**/api/conversations');
  const { items } = await listConversations(app.backend);
  assert.equal(items.filter(({ name }) => name === 'say Only once').length, 1);
});

test('what is added while the conversation is made begins its next message, and a new chat waits for its turn', async () => {
  await openWithScriptedAgent('Waiter');
  let creation = Promise.withResolvers<void>();
  await page.route('**/api/conversations', async (route) => {
    await creation.promise;
    await route.continue();
  });
  await input.fill('say First');
  await input.press('Enter');
  await page.keyboard.type(' and then');
  await page.keyboard.press('Enter');
  await page.keyboard.type('this');
  await pasteFile('forgotten.txt');
  creation.resolve();
  await page.locator('.conversation-messages').getByText('say First', { exact: true }).waitFor();
  await waitFor('the next words', async () => (await driveChatPage(app).input.inputValue()) === 'and then\nthis');
  await driveChatPage(app).composer.getByText('forgotten.txt').waitFor();

  creation = Promise.withResolvers<void>();
  await visit('/guid');
  await input.fill('say Second');
  await input.press('Enter');
  await button('New Chat').click();
  await waitFor('an empty composer', async () => (await input.inputValue()) === '');
  assert.equal(await button('Bring it back').count(), 0);
  await input.fill('say Third');
  await input.press('Enter');
  creation.resolve();
  await page.locator('.conversation-messages').getByText('say Third', { exact: true }).waitFor();
  assert.equal(await button('Bring it back').count(), 0);
  await page.locator('.orvel-history-row', { hasText: 'say Second' }).waitFor();
  await page.unroute('**/api/conversations');
});

test('who changes the first message while its chat is made gets all of it back there, and none of it is sent', async () => {
  await openWithScriptedAgent('Listener');
  const release = await holdRequests(page, '**/api/conversations');
  await input.fill('say Hello');
  await Promise.all([page.waitForRequest('**/api/conversations'), input.press('Enter')]);
  await input.press('Home');
  await page.keyboard.type('wait, ', { delay: 40 });
  release();
  const chat = driveChatPage(app);
  await chat.input.waitFor();
  assert.equal(await chat.input.inputValue(), 'wait, say Hello');
  assert.equal(await chat.messages.getByText('say Hello', { exact: true }).count(), 0);
  await chat.input.press('Enter');
  await chat.messages.getByText('wait, say Hello', { exact: true }).waitFor();
  await page.unroute('**/api/conversations');
});

test('the words in a chat outlive new ones, though the page was reloaded before it knew of that chat', async () => {
  await openWithScriptedAgent('Hoarder');
  const isMade = Promise.withResolvers<void>();
  await page.route('**/api/conversations', async (route) => {
    if (route.request().method() !== 'POST') return route.continue();
    await app.backend.call('POST', '/api/conversations', route.request().postDataJSON());
    isMade.resolve();
  });
  await input.fill('say Kept');
  await input.press('Enter');
  await isMade.promise;
  await page.reload();
  await page.unroute('**/api/conversations');
  const chat = driveChatPage(app);
  const row = page.locator('.orvel-history-row', { hasText: 'say Kept' });
  await row.click();
  await chat.input.press('End');
  await page.keyboard.type(' and more');
  for (const words of ['A text between', '']) {
    await button('New Chat').click();
    await waitFor('an empty composer', async () => (await input.inputValue()) === '');
    await input.fill(words);
  }
  await row.click();
  await waitFor('the words', async () => (await chat.input.inputValue()) === 'say Kept and more');
  await chat.input.fill('');
});

test('files without a word wait in the new chat for one', async () => {
  await openWithScriptedAgent('Patient');
  await pasteFile('alone.txt');
  await input.press('Enter');
  await driveChatPage(app).composer.getByText('alone.txt').waitFor();
});

test('a conversation that is slow to begin does not fetch who has gone on, and gets its message all the same', async () => {
  await openWithScriptedAgent('Sloth');
  const release = await holdRequests(page, '**/api/conversations');
  await input.fill('say Slept well');
  await input.press('Enter');
  await app.visit('/scheduled');
  release();
  const row = page.locator('.orvel-history-row', { hasText: 'Slept well' });
  await row.waitFor();
  const { items } = await listConversations(app.backend);
  const made = `/api/conversations/${items.find(({ name }) => name.includes('Slept well'))?.id}/messages`;
  await waitFor('the answer', async () =>
    JSON.stringify(await app.backend.call('GET', `${made}?content_mode=full`)).includes('"Slept well"'),
  );
  assert.equal(app.currentRoute(), '/scheduled');
  await row.click();
  await page.locator('.conversation-messages').getByText('Slept well', { exact: true }).waitFor();
  await page.unroute('**/api/conversations');
  await app.visit('/guid');
  assert.equal(await input.inputValue(), '');
});

test('a conversation that starts without a text is named after its first message', async () => {
  await openWithScriptedAgent('Namer');
  await input.press('Enter');
  await page.getByRole('heading', { name: 'New Chat' }).waitFor();
  await driveChatPage(app).send('# My heading\nand more');
  await page.locator('.chat-layout-header').getByText('My heading').waitFor();
});
