import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { Page } from 'playwright-core';
import { fieldsOf } from '../../src/common/values.ts';
import { readStoreFile } from '../../src/main/base/storage/json-store.ts';
import { STORAGE_PATH } from '../../src/main/base/storage/paths.ts';
import { startApplication, type TestApplication } from '../support/application.ts';
import { createConversation } from '../support/conversations.ts';
import { NEEDS_DISPLAY, startDisplay } from '../support/display.ts';
import { callHost } from '../support/host-calls.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { needsLinuxTools } from '../support/tools.ts';
import { waitFor } from '../support/wait-for.ts';

describe('the pet on a real display', { skip: NEEDS_DISPLAY.skip || needsLinuxTools('xdotool').skip }, () => {
  let display: Awaited<ReturnType<typeof startDisplay>>;
  let app: TestApplication;
  let assistantId: string;
  let chat: { id: string; workspace: string };
  let animal: Page;
  let bubble: Page;

  const run = (program: string, ...args: (string | number)[]) =>
    execFileSync(program, args.map(String), { env: { ...process.env, DISPLAY: display.name }, encoding: 'utf8' });
  const clickAt = (x: number, y: number, button = 1) =>
    run('xdotool', 'mousemove', Math.round(x), Math.round(y), 'sleep', 0.1, 'click', button);
  const send = (content: string) => app.backend.call('POST', `/api/conversations/${chat.id}/messages`, { content });
  const waitForState = (state: string) => animal.locator(`body[data-state="${state}"]`).waitFor();

  /** The windows on screen that belong to no browser. */
  function listHolders() {
    const rows = run('wmctrl', '-lGp')
      .split('\n')
      .map((line) => line.split(/\s+/).map(Number));
    return rows
      .filter((row) => row[2] === 0)
      .map(([, , , x = 0, y = 0, width = 0, height = 0]) => ({ x, y, width, height }));
  }
  const findPet = (size = 280) =>
    waitFor('the pet', () => listHolders().find(({ width, height }) => width === size && height === size));

  const findPage = (view: string) =>
    waitFor(
      view,
      () =>
        app.page
          .context()
          .pages()
          .find((page) => page.url().endsWith(view)),
      60_000,
    );
  const findPages = () => Promise.all([findPage('animal'), findPage('bubble')]);

  /** With the real pointer, as nothing else shows that the bubble is there and takes clicks. */
  async function clickInBubble(label: string): Promise<void> {
    const button = bubble.locator('button:enabled').getByText(label, { exact: true });
    await button.waitFor();
    const holder = await waitFor('the bubble', () => listHolders().find(({ width, height }) => width !== height));
    const share = await button.evaluate((element) => (element.getBoundingClientRect().y + 8) / innerWidth);
    await waitFor('the click to arrive', async () => {
      run(
        'xdotool',
        'mousemove',
        holder.x + 140,
        Math.round(holder.y + share * holder.width),
        'mousemove_relative',
        1,
        0,
      );
      return button.evaluate((element) => element.matches(':hover'));
    });
    run('xdotool', 'click', 1);
  }

  before(async () => {
    display = await startDisplay();
    app = await startApplication({ env: { KESTUI_E2E_HIDDEN: '0', DISPLAY: display.name } });
    await callHost(app.page, 'window-controls:maximize');
    const { assistant } = await registerScriptedAgent(app.backend);
    assistantId = assistant.id;
    const { id, extra } = await createConversation(app.backend, { name: 'With a pet', assistant: { id: assistantId } });
    chat = { id, workspace: extra.workspace ?? '' };

    await app.visit('/settings/pet');
    await app.page.getByLabel('Enable Desktop Pet').click();
    [animal, bubble] = await findPages();
    await findPet();
    await app.visit(`/conversation/${id}`);
  });
  after(async () => {
    await app.stop();
    display[Symbol.dispose]();
  });

  test('it waits with a request, whose approval in the bubble closes the card in the chat, and is happy', async () => {
    await send('write pear.txt ripe');
    await waitForState('waiting');
    const card = app.page.locator('main').getByRole('button', { name: /Allow/ }).first();
    await card.waitFor();
    await clickInBubble('Allow once');
    await waitForState('happy');
    await card.waitFor({ state: 'detached' });
    assert.ok(existsSync(join(chat.workspace, 'pear.txt')));
    await waitFor('the bubble to close', () => listHolders().length === 1);
  });

  test('what the bubble cannot show whole can only be answered in its chat, which it names', async () => {
    await send(`write long.txt ${'ripe '.repeat(300)}`);
    await bubble.getByText('long.txt').first().waitFor();
    assert.match(await bubble.locator('body').innerText(), /^With a pet\n/);
    assert.deepEqual(await bubble.locator('button').allInnerTexts(), ['Open conversation']);
    await app.page.locator('main').getByRole('button', { name: 'Reject', exact: true }).click();
    await waitFor('the bubble to close', () => listHolders().length === 1);
  });

  test('clicks that go on approve one request, and not the next that appears under the pointer', async () => {
    const other = await createConversation(app.backend, { name: 'Another', assistant: { id: assistantId } });
    const chats = [chat, { id: other.id, workspace: other.extra.workspace ?? '' }];
    const countFiles = () => chats.filter(({ workspace }) => existsSync(join(workspace, 'fig.txt'))).length;
    for (const { id } of chats) {
      await app.backend.call('POST', `/api/conversations/${id}/messages`, { content: 'write fig.txt ripe' });
    }
    await waitFor('both requests', async () => {
      const all = await Promise.all(chats.map(({ id }) => app.backend.call('GET', `/api/conversations/${id}`)));
      return JSON.stringify(all).match(/waiting_confirmation/g)?.length === 2;
    });
    await clickInBubble('Allow once');
    run('xdotool', 'click', '--repeat', 20, '--delay', 50, 1);
    await waitFor('the first file', () => countFiles() === 1);
    await clickInBubble('Allow once');
    await waitFor('the second file', () => countFiles() === 2);
    await waitFor('the bubble to close', () => listHolders().length === 1);
  });

  test('it works while a turn runs, and does not go on when the backend was killed', async () => {
    await send('wait');
    await waitForState('working');
    process.kill(app.getPids().backend ?? Number.NaN, 'SIGKILL');
    await waitForState('idle');
  });

  test('a click beside it reaches the window below, and it comes back to where it was dragged', async () => {
    const pet = await findPet();
    await app.page.evaluate(() =>
      addEventListener('pointerdown', () => document.body.setAttribute('data-clicked', ''), { capture: true }),
    );
    clickAt(pet.x + 20, pet.y + 20);
    await app.page.locator('body[data-clicked]').waitFor();

    run('xdotool', 'mousemove', pet.x + 140, pet.y + 140, 'sleep', 0.1, 'mousedown', 1);
    await waitFor('it to follow', () => {
      run('xdotool', 'mousemove_relative', '--', -20, -10);
      return listHolders().some(({ x }) => x < pet.x - 100);
    });
    run('xdotool', 'mouseup', 1);
    const configFile = join(app.userDataDir, 'config', STORAGE_PATH.config);
    await waitFor('its place to be stored', () => fieldsOf(readStoreFile(configFile))['pet.place']);

    const left = await findPet();
    await callHost(app.page, 'system-settings:set-pet-enabled', { enabled: false });
    await callHost(app.page, 'system-settings:set-pet-enabled', { enabled: true });
    [animal, bubble] = await findPages();
    const { x, y } = await findPet();
    assert.ok(Math.hypot(x - left.x, y - left.y) < 5, `It came back at ${x}, ${y}`);
  });

  test('its menu sets the size and do not disturb, with which it stays idle and shows no request', async () => {
    async function chooseInMenu(label: string, size?: number): Promise<void> {
      const { x, y, width } = await findPet(size);
      clickAt(x + width / 2, y + width / 2, 3);
      await clickInBubble(label);
      await waitFor('the menu to close', () => listHolders().length === 1);
    }
    await chooseInMenu('Small (200px)');
    await chooseInMenu('Do Not Disturb', 200);
    assert.equal(await callHost(app.page, 'system-settings:get-pet-size'), 200);

    await send('write plum.txt');
    await app.page.locator('main').getByRole('button', { name: /Allow/ }).first().waitFor();
    await waitForState('idle');
    assert.equal(listHolders().length, 1);
    await callHost(app.page, 'system-settings:set-pet-dnd', { dnd: false });
    await waitForState('waiting');
  });

  test('nothing of it is left when the host is killed', async () => {
    await app.stop('SIGKILL');
    await waitFor('the windows to go', () => listHolders().length === 0);
  });
});
