import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Artifact } from '../../src/common/records/artifact.ts';
import { createChat, createLongCommand } from '../support/chat.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { listFilesHolding } from '../support/files-holding.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { textRow } from '../support/seed.ts';
import { startSeededApplication } from '../support/seeded-application.ts';
import { waitFor } from '../support/wait-for.ts';

const REPORT: Artifact<'deliverable'> = {
  id: 'report',
  conversation_id: 'delivered',
  kind: 'deliverable',
  status: 'active',
  created_at: Date.now(),
  updated_at: Date.now(),
  payload: { title: 'Report', kind: 'file', state: 'waiting', slot_id: 'slot', position: 0, revision: 0, versions: [] },
};

const app = await startSeededApplication([
  { id: 'delivered', rows: [textRow('Write a report', { position: 'right' })], artifacts: [REPORT] },
  {
    id: 'revised',
    rows: [textRow('Write a report', { position: 'right' })],
    artifacts: [{ ...REPORT, id: 'revised-report', conversation_id: 'revised' }],
  },
]);
after(() => app.stop());
const { page } = app;
await page.setViewportSize({ width: 1200, height: 800 });
const view = driveChatPage(app);
const { messages } = view;
const socket = await app.backend.openSocket();
const { assistant } = await registerScriptedAgent(app.backend, ['--steering']);

const openChat = async () => createChat(app.backend, socket, await view.open(assistant.id));
const button = (name: string) => messages.getByRole('button', { name, exact: true });
const waitForText = (text: string | RegExp) => messages.getByText(text).first().waitFor();
const scrollList = (top: number) =>
  page.getByTestId('message-list-scroller').evaluate((list, offset) => list.scrollTo({ top: offset }), top);

test('a file is written only after it was allowed, and a request is answered once', async () => {
  const chat = await openChat();
  const file = join(chat.workspace, 'a.txt');
  await view.send('write a.txt no\u202e');
  await button('Reject').waitFor();
  // The sign would turn what stands behind it, so that a "yes" could be to something else than what was read.
  await waitForText('no[U+202E]');
  // Else a screen reader would say nothing of the request.
  await page.locator('[aria-live]').getByText('Waiting for your answer').waitFor();
  // The agent would take a message in mid-turn, but not now, so the way out must stay in sight.
  await view.input.fill('Not there');
  await view.stopButton.waitFor();
  await view.input.fill('');
  assert.equal(existsSync(file), false);
  await button('Reject').click();
  await waitForText('I left a.txt alone.');
  assert.equal(existsSync(file), false);
  await view.waitUntilIdle();

  await view.send('write a.txt yes');
  const request = await chat.waitForRequest();
  let answerCount = 0;
  await page.route('**/confirm', (route) => (++answerCount === 1 ? route.abort() : route.continue()));
  await button('Allow once').click();
  await waitForText('Could not send the response.');
  // The second half of a double click that has closed a menu above it allows nothing.
  await button('Allow once').dispatchEvent('click', { detail: 2 });
  assert.equal(answerCount, 1);
  await button('Allow once').evaluate((option: HTMLElement) => [option.click(), option.click()]);
  await waitForText('I wrote a.txt.');
  await page.unrouteAll();
  assert.equal(answerCount, 2);
  assert.equal(readFileSync(file, 'utf8'), 'yes');
  await assert.rejects(chat.confirm(request, 'allow'));
  await button('Allow once').waitFor({ state: 'detached' });

  // Until the turn has ended the list moves, and a click may miss.
  await view.waitUntilIdle();
  await messages
    .getByTestId('file-changes')
    .getByRole('button', { name: /a\.txt/ })
    .click();
  assert.match(await messages.getByTestId('diff-view').innerText(), /^\+yes$/m);
});

const CODEX_REQUEST = {
  toolCall: { toolCallId: 'c', kind: 'execute', title: 'npm i', rawInput: { command: 'npm i' } },
  options: [
    { optionId: 'decline', name: 'No, continue without running it', kind: 'reject_once' },
    { optionId: 'cancel', name: 'No, and say what to do', kind: 'reject_once' },
  ],
};

for (const { choice, answer, order = 'write a.txt no', isReloaded } of [
  { choice: 'Reject', answer: 'Quince' },
  { choice: 'Reject', answer: 'Quince', isReloaded: true },
  { choice: 'No, and say what to do', answer: 'Quince', order: `replay ${JSON.stringify({ request: CODEX_REQUEST })}` },
]) {
  test(`what was typed beside "${choice}" stays out of the composer${isReloaded ? ', also after a reload' : ''}`, async () => {
    await openChat();
    await view.send(order);
    await messages.getByLabel(/instead/).fill('say Quince');
    if (isReloaded) await page.reload();
    await button(choice).click();
    await messages.getByText(answer, { exact: true }).waitFor();
    assert.equal(await view.input.inputValue(), '');
  });
}

test('what was typed beside a request stands in the composer after a "yes", and is written on there', async () => {
  await openChat();
  await view.send('write a.txt pears');
  await messages.getByLabel(/instead/).fill('say sort them');
  await button('Allow once').click();
  await page.keyboard.type(' by weight');
  await messages.getByText('I wrote a.txt.', { exact: true }).waitFor();
  assert.equal(await view.input.inputValue(), 'say sort them by weight');
});

test('a restored request has one card, which goes when the request is answered elsewhere', async () => {
  const chat = await openChat();
  await view.send('write b.txt hello');
  const request = await chat.waitForRequest();
  await page.reload();
  await messages.getByTestId('message-permission-card').waitFor();
  assert.equal(await messages.locator('fieldset').count(), 1);
  await chat.confirm(request, 'allow');
  await messages.locator('fieldset').waitFor({ state: 'detached' });
});

test('the answers to a question outlast scrolling away, another page and a reload, and reach the agent', async () => {
  const chat = await openChat();
  for (let turn = 0; turn < 3; turn += 1) await chat.talk('markdown 2 5000');
  await view.send('ask');
  const card = messages.getByTestId('message-question');
  await card.getByText('Other', { exact: true }).dblclick();
  await page.keyboard.type('  teal ');
  assert.ok(await button('Submit').isDisabled());
  await card.getByText('S', { exact: true }).click();
  await card.getByText('L', { exact: true }).click();

  await page.mouse.wheel(0, -100_000);
  await card.waitFor({ state: 'detached' });
  await waitFor('the card to come back', () => scrollList(100_000).then(() => card.isVisible()));
  await app.visit('/guid');
  await card.waitFor({ state: 'detached' });
  await view.visit(chat.id);
  await card.waitFor();
  await page.reload();
  await button('Submit').click();
  await waitForText(/"colour_other": "teal"/);
  assert.deepEqual((await chat.rows()).at(-1)?.content, {
    content: JSON.stringify({ action: 'accept', content: { colour_other: 'teal', sizes: ['S', 'L'] } }),
  });
});

test('what was typed into a question that ends without an answer goes on in the composer', async () => {
  const chat = await openChat();
  const question = messages.getByTestId('message-question');
  for (const ending of ['elsewhere', 'here'] as const) {
    await view.send('ask');
    await question.getByText('Other', { exact: true }).click();
    await question.getByRole('textbox').fill('teal, since it is calm');
    if (ending === 'elsewhere') await chat.call('POST', '/cancel', {});
    else await button('Dismiss').click();
    await question.waitFor({ state: 'detached' });
    await view.waitUntilIdle();
    assert.equal(await view.input.inputValue(), ending === 'elsewhere' ? 'teal, since it is calm' : '');
  }
});

test('a form is sent only when it is valid, with numbers as numbers', async () => {
  await openChat();
  await view.send('form');
  await messages.getByLabel('Age').fill('41');
  assert.ok(await button('Submit answers').isDisabled());
  await messages.getByLabel('Name').fill('Ada');
  await button('Submit answers').click();
  await waitForText(/"age": 41/);
});

test('what is typed into a form, which may ask for a password, is in no file, and waits while another page is open', async () => {
  const secret = `cobra-${process.pid}-onyx`;
  const chat = await openChat();
  await view.send('form');
  await messages.getByLabel('Name').fill(secret);
  await app.visit('/guid');
  await messages.getByLabel('Name').waitFor({ state: 'detached' });
  await view.visit(chat.id);
  assert.equal(await messages.getByLabel('Name').inputValue(), secret);
  await page.reload();
  assert.equal(await messages.getByLabel('Name').inputValue(), '');
  assert.deepEqual(listFilesHolding(app.userDataDir, secret), []);
  await button('Decline').click();
});

test('a secret answer is masked, and is left in no log and no file', async () => {
  const secret = `zebra-${process.pid}-quartz`;
  const logged: string[] = [];
  page.on('console', (line) => logged.push(line.text()));
  await openChat();
  await view.send('secret');
  const answer = messages.getByTestId('message-question').getByRole('textbox');
  await answer.fill(secret);
  assert.equal(await answer.inputValue(), '•'.repeat(secret.length));
  const kept = await page.evaluate(async () => {
    await new Promise((resolve) => setTimeout(resolve, 300));
    return JSON.stringify([localStorage, sessionStorage]);
  });
  assert.ok(!kept.includes(secret));
  await page.keyboard.press('Enter');
  await waitForText(`The token has ${secret.length} characters.`);
  await view.waitUntilIdle();

  assert.deepEqual(listFilesHolding(app.userDataDir, secret), []);
  assert.ok(![app.getOutput(), ...logged].join().includes(secret));
});

test('Stop on a terminal ends its command', async () => {
  const command = createLongCommand();
  await openChat();
  await view.send(`run ${command.line}`);
  await waitFor('the command to run', command.isRunning);
  await messages.getByTestId('terminal-card-stop').click();
  await messages.getByTestId('terminal-card-status').getByText('Stopped').waitFor();
  await waitFor('the command to end', () => !command.isRunning());
  assert.equal(await messages.getByTestId('terminal-card-stop').count(), 0);
});

test('the whole output of a step is fetched when it is opened, once', async () => {
  const chat = await openChat();
  await chat.talk('tool 1000 ; say Done.');
  await page.reload();
  let fetchCount = 0;
  await page.route(/\/messages\/(?!latest)[^/?]+$/, (route) => (++fetchCount === 1 ? route.abort() : route.continue()));
  const step = messages.getByRole('button', { name: /Search the project/ });
  await step.click();
  await waitForText('Could not load the full output');
  const output = messages.getByTestId('tool-step').locator('pre').last();
  assert.ok(((await output.textContent()) ?? '').length < 100_000);
  await button('Retry').click();
  await waitFor('the last line', async () => (await output.textContent())?.endsWith('last line'));
  await step.click();
  await step.click();
  assert.ok(((await output.textContent()) ?? '').length > 1_000_000);
  assert.equal(fetchCount, 2);
  await page.unrouteAll();
});

test('a fork knows only what was said before it, and the original stays whole', async () => {
  const chat = await openChat();
  await chat.talk('remember apple');
  await chat.talk('remember pear');
  await messages.getByTestId('assistant-message-actions').getByTestId('message-fork-button').first().waitFor();
  await page.reload();
  await messages.getByTestId('assistant-message-actions').getByTestId('message-fork-button').first().click();
  await waitFor('the fork to open', () => !page.url().includes(chat.id));
  await messages.getByText('remember pear').waitFor({ state: 'detached' });
  await waitForText('remember apple');
  await view.send('recall');
  await waitForText(/^I remember: apple$/);
  assert.equal((await chat.talk('recall')).text, 'I remember: apple pear');
});

test('a message sent into a running turn is unread until the agent takes it up', async () => {
  await openChat();
  await view.send(`run ${createLongCommand().line} ; listen`);
  const stopCommand = messages.getByTestId('terminal-card-stop');
  await stopCommand.waitFor();
  await view.input.fill('one more thing');
  // Stop stands in its place until the window has read that this agent listens in mid-turn.
  await view.sendButton.click();
  await waitForText('Unread');
  await stopCommand.click();
  await waitForText('Heard: one more thing');
  await messages.getByText('Unread').waitFor({ state: 'detached' });
});

/** A seeded conversation, whose agent delivers one draft after the other. */
async function openDelivery(id: string) {
  const chat = createChat(app.backend, socket, await app.backend.call('GET', `/api/conversations/${id}`));
  const [report = assert.fail()] = await chat.call<Artifact<'deliverable'>[]>('GET', '/artifacts');
  let { revision } = report.payload;
  return {
    ...chat,
    async deliver(word: string) {
      writeFileSync(join(chat.workspace, 'report.md'), `# Report\nThe ${word} draft\n`);
      const publication = { path: 'report.md', expected_revision: revision };
      const next = await chat.call<typeof report>('POST', `/artifacts/${report.id}/versions`, publication);
      revision = next.payload.revision;
      return next;
    },
    async choose(name: string) {
      await button('More').click();
      await page.getByRole('menuitem', { name }).click();
    },
  };
}

test('a request for changes stays with the version it is about when the next one arrives', async () => {
  const { id, deliver, choose } = await openDelivery('revised');
  await deliver('first');
  await view.visit(id);
  await choose('Continue editing');
  const form = page.getByRole('dialog', { name: 'Continue editing' });
  await form.getByText('The first draft').waitFor();
  await form.getByRole('textbox').fill('Shorter');
  await deliver('second');
  await waitForText('Version 2');
  await form.getByText('Report · Version 1').waitFor();
  assert.equal(await form.getByText('The first draft').count(), 1);
  await page.keyboard.press('Escape');
  await form.waitFor({ state: 'detached' });
});

test('a version cannot be adopted over the choice that another window made meanwhile', async () => {
  const { deliver, choose, ...chat } = await openDelivery('delivered');
  await deliver('first');
  await deliver('second');
  const report = await deliver('third');
  await view.visit(chat.id);
  await choose('Compare versions');
  assert.match(await page.getByTestId('diff-view').innerText(), /-The first draft\s+\+The third draft/);
  await page.keyboard.press('Escape');

  const adopted_version_id = report.payload.versions[0]?.version_id;
  await page.route('**/artifacts/report', async (route) => {
    await chat.call('PATCH', '/artifacts/report', { adopted_version_id, expected_revision: report.payload.revision });
    await route.continue();
  });
  await choose('Use this version');
  await waitForText('The result changed while you were choosing a version.');
  await waitForText('Version 1 · In use');
  assert.equal(await messages.getByRole('article').getAttribute('data-version-id'), adopted_version_id);
});

test('the end of a reply moves nothing, and keeps the text that was drawn', async () => {
  const chat = await openChat();
  const turn = await chat.send('markdown ; say The end. ; wait');
  const streaming = messages.locator('[data-streaming="true"]');
  await streaming.getByText('The end.').waitFor();
  const reply = await streaming.elementHandle();
  const heading = await messages.getByRole('heading', { name: 'Findings' }).elementHandle();
  const box = await reply?.boundingBox();
  await chat.call('POST', '/cancel', { turn_id: turn.turn_id });
  await messages.getByTestId('assistant-message-actions').waitFor();
  assert.equal((await reply?.boundingBox())?.height, box?.height);
  assert.ok(await heading?.evaluate((element) => element.isConnected));
});
