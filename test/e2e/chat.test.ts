import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, afterEach, test } from 'node:test';
import type { ApiConversation } from '../../src/common/records/conversation.ts';
import type { ModelProvider } from '../../src/common/records/provider.ts';
import { startApplication } from '../support/application.ts';
import { createLongCommand } from '../support/chat.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { STUB_MODEL, STUB_REASONING_MODEL, startProviderStub } from '../support/provider-stub.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { waitFor } from '../support/wait-for.ts';

const [app, stub] = await Promise.all([startApplication(), startProviderStub()]);
after(() => app.stop().finally(stub.stop));
const { page } = app;
const chat = driveChatPage(app);
const agent = (await registerScriptedAgent(app.backend)).assistant.id;
const steerable = (await registerScriptedAgent(app.backend, ['--steering'], 'Steerable')).assistant.id;
const provider = await app.backend.call<ModelProvider>('POST', '/api/providers', stub.provider);
await page.setViewportSize({ width: 1200, height: 800 });
await page.reload();
afterEach(() => page.unrouteAll());

const shown = (text: string | RegExp) => chat.messages.getByText(text);
const reply = shown(/^word0 /);
const allowButton = chat.messages.getByRole('button', { name: /^Allow/ });
const errorTip = chat.messages.locator('.conversation-error-tip');
const words = (count: number) => Array.from({ length: count }, (_, index) => `word${index}`).join(' ');
const readReply = async () => (await reply.textContent())?.trim() ?? '';

/** Stands in for refusals that a healthy backend gives only by bad luck. */
function refuseNextSend(status: number, code: string, error: string) {
  return page.route('**/messages', (route) => route.fulfill({ status, json: { code, error } }), { times: 1 });
}

async function choose(pill: string, choice: string): Promise<void> {
  await chat.composer.getByRole('button', { name: pill }).click();
  await page.getByRole('menuitemradio', { name: choice }).click();
}

test('a reload in mid-turn gives one bubble, with no hole and no repeat', async () => {
  await chat.open(agent);
  await chat.send('slow 400 10 ; wait');
  await shown('word20 ').waitFor();
  await page.reload();

  // The turn goes on waiting, so no reload of the rows at its end can mend what the stream got wrong.
  await waitFor('the whole reply', async () => {
    const text = await readReply();
    assert.ok(words(400).startsWith(text), text);
    return text === words(400);
  });
  assert.equal(await shown(/word\d+ /).count(), 1);
  await chat.stopButton.click();
  await chat.waitUntilIdle();
});

test('what arrived while the window stood still is drawn in steps', async () => {
  await chat.open(agent);
  await chat.send('slow 50 20 ; markdown 60 2000 ; say The end.');
  await shown('word3 ').waitFor();
  const lengths = await page.evaluate(async () => {
    const read = () => document.querySelector('.markdown-shadow')?.shadowRoot?.textContent ?? '';
    for (const endMs = performance.now() + 4_000; performance.now() < endMs; );
    const texts = [read()];
    while (!texts.at(-1)?.includes('The end.')) {
      await new Promise(requestAnimationFrame);
      texts.push(read());
    }
    return texts.map(({ length }) => length);
  });
  const steps = lengths.slice(1).map((length, index) => length - (lengths[index] ?? 0));
  assert.ok(Math.max(...steps) < 15_000, steps.join());
});

test('a waiting permission and the plan survive a reload, and the card still works', async () => {
  const { extra } = await chat.open(agent);
  const file = join(extra.workspace ?? '', 'note.txt');
  await chat.send('plan 1 ; write note.txt hello');
  await allowButton.waitFor();
  await page.reload();

  await page.getByRole('region', { name: 'Plan' }).getByText('3/3').waitFor();
  assert.equal(existsSync(file), false);
  await allowButton.click();
  await shown('I wrote note.txt.').waitFor();
  assert.equal(readFileSync(file, 'utf8'), 'hello');
  await page.getByRole('region', { name: 'Plan' }).waitFor({ state: 'detached' });
});

test('a busy agent leaves the text in the composer, and Stop ends its command and frees it', async () => {
  const command = createLongCommand();
  await chat.open(agent);
  await chat.send(`run ${command.line}`);
  await waitFor('the command to start', command.isRunning);

  await chat.input.fill('too early');
  await chat.input.press('Enter');
  await page.getByText('This agent is still working').first().waitFor();
  assert.equal(await chat.input.inputValue(), 'too early');

  await chat.stopButton.click();
  await waitFor('the command to end', () => !command.isRunning());
  await chat.waitUntilIdle();
  await chat.send('again');
  await shown('You said: again').waitFor();
});

test('a turn that was started elsewhere can be stopped here, and its request goes with it', async () => {
  const { id } = await chat.open(agent);
  await app.backend.call('POST', `/api/conversations/${id}/messages`, { content: 'write a.txt a' });
  await allowButton.waitFor();
  await chat.stopButton.click();
  await allowButton.waitFor({ state: 'detached' });
});

test('a chosen mode and the reported usage outlast a reconnect of the agent', async () => {
  await chat.open(agent);
  await choose('Default', 'Plan');
  await page.getByText('Mode switched successfully').waitFor();
  await chat.send('usage 1500 128000 ; pid');
  const firstPid = await shown(/^\d{2,}$/).textContent();
  await chat.waitUntilIdle();

  await page.getByRole('button', { name: 'Reconnect agent' }).click();
  await page.getByRole('button', { name: 'Confirm' }).click();
  await page.keyboard.type('typed meanwhile');
  assert.equal(await chat.input.inputValue(), 'typed meanwhile');
  await page.getByText('Agent reconnected').waitFor();
  await page.reload();
  await page.getByRole('button', { name: '1.5K / 128K context used' }).waitFor();
  await chat.send('options ; say @ ; pid');
  assert.notEqual((await shown(/mode=plan.*@\d+$/).textContent())?.split('@')[1], firstPid);
});

test('a message waits for the permission mode that was chosen before it, and stays when that fails', async () => {
  // The other agent's assistant remembers the mode that was chosen above.
  await chat.open(steerable);
  const sending = chat.composer.locator('[aria-busy][aria-label^=Send]');
  for (const isRefused of [true, false]) {
    const release = Promise.withResolvers<void>();
    await page.route('**/config-options/mode', async (route) => {
      await release.promise;
      await (isRefused ? route.fulfill({ status: 400, json: { code: 'BAD_REQUEST' } }) : route.continue());
    });
    await choose('Default', 'Plan');
    await chat.input.fill('options');
    await chat.input.press('Enter');
    await sending.waitFor();
    release.resolve();
    await sending.waitFor({ state: 'detached' });
    assert.equal(await chat.input.inputValue(), isRefused ? 'options' : '');
    await page.unrouteAll();
  }
  await shown('mode=plan').waitFor();
});

test('a message goes into a running turn, and one that fails there leaves the agent working', async () => {
  await chat.open(steerable);
  await chat.send('say Listening. ; listen');
  await shown(/^Listening\.$/).waitFor();

  await refuseNextSend(500, 'INTERNAL_ERROR', 'The disk is full');
  await chat.input.fill('turn left');
  await chat.sendButton.click();
  await errorTip.waitFor();
  assert.equal(await chat.input.inputValue(), 'turn left');
  await chat.input.clear();
  await chat.stopButton.waitFor();

  await chat.send('turn left');
  await shown('Heard: turn left').waitFor();
  await chat.waitUntilIdle();
});

test('the engine answers with the model and the thought level that are chosen while it starts', async () => {
  await chat.open('generated-kestrix', { model: { provider_id: provider.id, model: STUB_MODEL } });
  await choose(STUB_MODEL, STUB_REASONING_MODEL);
  await chat.composer.getByRole('button', { name: `${STUB_REASONING_MODEL} · Auto` }).click();
  await page.getByRole('button', { name: 'High', exact: true }).click();
  await page.getByText('Thinking level switched').waitFor();
  await chat.send('Hello');
  await shown('Hello from the stub.').waitFor();
  assert.partialDeepStrictEqual(stub.requests.at(-1)?.body, { model: STUB_REASONING_MODEL, reasoning_effort: 'high' });
});

test('a model that waits for the next turn can be taken back', async () => {
  await chat.open(agent);
  await chat.send('say Busy. ; wait');
  await shown(/^Busy\.$/).waitFor();
  await page.getByTestId('runtime-model-trigger').click();
  for (const [model, notice] of Object.entries({ Large: 'Takes effect on the next turn', Small: 'Model switched' })) {
    await page.getByTestId('acp-model-selector').click();
    await page.getByRole('menuitemradio', { name: model }).click();
    await page.getByText(notice).waitFor();
  }
  await chat.stopButton.click();
  await chat.waitUntilIdle();
  await chat.send('options');
  await shown('model=small').waitFor();
});

test('a Stop that does not get through says so, and the next one stops', async () => {
  await chat.open(agent);
  await chat.send('say Busy. ; wait');
  await shown(/^Busy\.$/).waitFor();
  await page.route('**/cancel', (route) => route.abort());
  await chat.stopButton.click();
  await page.getByText('Connection failed').waitFor();
  await page.unroute('**/cancel');
  await chat.stopButton.click();
  await chat.waitUntilIdle();
});

test('the title is renamed in place, and a conversation that is gone leads home with what was being written', async () => {
  const { id, name } = await chat.open(agent);
  const rename = page.locator('main').getByPlaceholder('Please enter a new name');
  for (const [text, key] of Object.entries({ Dropped: 'Escape', '  Kept  ': 'Enter' })) {
    await page.getByRole('heading', { name }).click();
    await rename.fill(text);
    await rename.press(key);
  }
  await page.getByRole('heading', { name: 'Kept' }).waitFor();
  assert.equal((await app.backend.call<ApiConversation>('GET', `/api/conversations/${id}`)).name, 'Kept');

  await chat.input.fill('For later');
  await chat.input.press('Control+Enter');
  await page.getByRole('region', { name: 'Draft box' }).getByText('For later').waitFor();
  await chat.input.fill('Half a thought');
  await app.backend.call('DELETE', `/api/conversations/${id}`);
  await page.getByText('Conversation not found or has been deleted').waitFor();
  await waitFor(
    'the text',
    async () => (await page.getByTestId('guid-input').inputValue()) === 'For later\n\nHalf a thought',
  );
  // The address that was left a moment ago would do for the one that is waited for.
  await Promise.all([page.waitForResponse(/\/conversations\/gone$/), chat.visit('gone')]);
  await page.waitForURL(/#\/guid$/);
});

test('after the backend is killed the chat shows what was stored, drops the dead request and goes on', async () => {
  await chat.open(agent);
  await chat.send('slow 5 1');
  await chat.waitUntilIdle();
  await chat.send('write a.txt a');
  await allowButton.waitFor();
  process.kill(await waitFor('the backend', () => app.getPids().backend), 'SIGKILL');

  await allowButton.waitFor({ state: 'detached' });
  await errorTip.waitFor();
  await chat.waitUntilIdle();
  assert.equal(await readReply(), words(5));
  await chat.send('still there?');
  await shown('You said: still there?').waitFor();
});
