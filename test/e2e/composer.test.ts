import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { after, afterEach, test } from 'node:test';
import type { Route } from 'playwright-core';
import { startApplication } from '../support/application.ts';
import { type Chat, createChat } from '../support/chat.ts';
import { createConversation } from '../support/conversations.ts';
import { doubleClickFirst } from '../support/double-click.ts';
import { holdRequests } from '../support/hold-requests.ts';
import { findAssistantOf, registerScriptedAgent, SCRIPTED_AGENT } from '../support/scripted-conversation.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

// Only Claude's agent is asked on the side.
const programs = createTemporaryFolder();
for (const name of ['claude', 'claude-agent-acp']) {
  const path = join(programs.path, name);
  writeFileSync(path, `#!/bin/sh\nexec "${SCRIPTED_AGENT.command}" "${SCRIPTED_AGENT.args[0]}"\n`, { mode: 0o755 });
}
const app = await startApplication({ env: { PATH: programs.path + delimiter + process.env.PATH } });
const { page, backend } = app;
const socket = await backend.openSocket();
const { assistant } = await registerScriptedAgent(backend);
const { assistant: steerable } = await registerScriptedAgent(backend, ['--steering'], 'Steerable');
after(() => app.stop().finally(programs.remove));
afterEach(() => page.unrouteAll({ behavior: 'ignoreErrors' }));

const composer = page.getByTestId('acp-sendbox');
const text = composer.locator('textarea');
const draftBox = page.getByRole('region', { name: 'Draft box' });
const stopButton = composer.getByRole('button', { name: 'Stop' });

const waitForText = (expected: string) => waitFor(`"${expected}"`, async () => (await text.inputValue()) === expected);

async function open({ id }: Chat): Promise<void> {
  await leave();
  await app.visit(`/conversation/${id}`);
  await text.waitFor();
}

async function leave(): Promise<void> {
  await app.visit('/guid');
  await composer.waitFor({ state: 'detached' });
}

async function openNewChat(assistantId = assistant.id, extra = {}): Promise<Chat> {
  const conversation = await createConversation(backend, { name: 'A chat', assistant: { id: assistantId }, extra });
  const chat = createChat(backend, socket, conversation);
  await open(chat);
  return chat;
}

async function enter(input: string, key = 'Enter'): Promise<void> {
  await text.fill(input);
  await text.press(key);
  await waitForText('');
}

async function enqueue(...inputs: string[]): Promise<void> {
  for (const input of inputs) await enter(input, 'ControlOrMeta+Enter');
}

function waitForQueue(...expected: string[]) {
  return waitFor(`the queue ${expected}`, async () => {
    return String(await draftBox.getByRole('listitem').allInnerTexts()) === String(expected);
  });
}

function waitForTranscript(chat: Chat, ...expected: string[]) {
  return waitFor(`the messages ${expected}`, async () => {
    const texts = (await chat.rows()).flatMap((row) => (row.type === 'text' ? [row.content.content] : []));
    return String(texts) === String(expected) && !(await chat.read()).runtime?.is_processing;
  });
}

async function endTurn(chat: Chat): Promise<void> {
  await chat.call('POST', '/cancel', { turn_id: (await chat.read()).runtime?.turn_id });
  await waitFor('the end', async () => !(await chat.read()).runtime?.is_processing);
}

/** Stands between the window and the backend for the message that holds `word`. */
async function interceptSend(word: string) {
  const release = Promise.withResolvers<'deliver' | 'fail'>();
  let hasArrived = false;
  await page.route('**/messages', async (route) => {
    if (!route.request().postData()?.includes(word)) return route.continue();
    hasArrived = true;
    return (await release.promise) === 'fail' ? route.abort() : route.continue();
  });
  return { waitForArrival: () => waitFor(`the message "${word}"`, () => hasArrived), release: release.resolve };
}

test('the queue sends in order after the page was left, and pauses at a failure', async () => {
  const chat = await openNewChat();
  await enter('wait');
  await stopButton.waitFor();
  await enqueue('say one', 'say two', 'say three', 'say four');
  await draftBox.getByRole('button', { name: 'Toggle send mode' }).click();
  (await interceptSend('three')).release('fail');
  await leave();
  await endTurn(chat);

  await page.getByText('The next queued command could not start').waitFor();
  await waitForTranscript(chat, 'wait', 'say one', 'one', 'say two', 'two');
  await open(chat);
  await waitForQueue('say three', 'say four');

  await draftBox.getByRole('button', { name: 'Edit' }).first().click();
  await waitForText('say three');
  await waitForTranscript(chat, 'wait', 'say one', 'one', 'say two', 'two', 'say four', 'four');
});

test('queued messages can be dragged, and one that was on its way at a reload comes back paused', async () => {
  await openNewChat();
  await enqueue('say a', 'say b', 'say c');
  await text.fill('half');
  const handles = draftBox.getByRole('button', { name: 'Drag to reorder' });
  const [from, to] = [await handles.first().boundingBox(), await handles.last().boundingBox()];
  assert.ok(from && to);
  await page.mouse.move(from.x + 8, from.y + 8);
  await page.mouse.down();
  await page.mouse.move(to.x + 8, to.y + 16, { steps: 10 });
  await page.getByText(/was moved over/).waitFor({ state: 'attached' });
  await page.mouse.up();
  await waitForQueue('say b', 'say c', 'say a');
  // What a keyboard types goes where the caret is.
  await waitFor('the caret', () =>
    text.evaluate((area: HTMLTextAreaElement) => getSelection()?.rangeCount === 1 && area.selectionStart === 4),
  );
  await text.fill('');

  const held = await interceptSend('say b');
  const toggle = draftBox.getByRole('button', { name: 'Toggle send mode' });
  // For a moment after a drop the sorting kit swallows every click.
  await waitFor('the automatic mode', async () => {
    await toggle.press('Enter');
    return (await toggle.getAttribute('aria-pressed')) === 'true';
  });
  await held.waitForArrival();
  await waitForQueue('say c', 'say a');
  await page.reload();
  await waitForQueue('say b', 'say c', 'say a');
  await draftBox.getByText('could not start').waitFor();
  held.release('fail');

  await text.focus();
  await draftBox.getByRole('button', { name: 'Remove' }).first().click();
  await page.keyboard.type('more');
  await waitForText('more');
});

test('a double click removes one draft, and not the next one with it', async () => {
  await openNewChat();
  await enqueue('say a', 'say b', 'say c');
  await doubleClickFirst(draftBox.getByRole('button', { name: 'Remove' }));
  await waitForQueue('say b', 'say c');
});

test('what is typed before a chat has opened goes into its composer', async () => {
  await leave();
  const { id } = await createConversation(backend, { name: 'Slow to open', assistant: { id: assistant.id } });
  const release = await holdRequests(page, `**/api/conversations/${id}`);
  await page.getByText('Slow to open').click();
  await page.keyboard.type('early words');
  release();
  await waitForText('early words');

  await page.locator('aside').getByText('Slow to open').click();
  await page.keyboard.type(', later words');
  await waitForText('early words, later words');

  await enter('say one');
  const forkOfReply = page.getByRole('button', { name: 'Fork from here' }).nth(1);
  await forkOfReply.waitFor();
  await stopButton.waitFor({ state: 'detached' });
  const releaseFork = await holdRequests(page, '**/fork');
  await forkOfReply.click();
  await page.keyboard.type('what if');
  assert.equal(await text.inputValue(), '');
  releaseFork();
  await waitForText('what if');

  await page.getByRole('button', { name: 'Copy' }).last().click();
  await page.keyboard.type(' then');
  await waitForText('what if then');

  const next = await createConversation(backend, { name: 'Slow as well', assistant: { id: assistant.id } });
  const releaseNext = await holdRequests(page, `**/api/conversations/${next.id}`);
  await page.locator('aside').getByText('Slow as well').click();
  await page.keyboard.type('for the next');
  releaseNext();
  await waitForText('for the next');
  await page.goBack();
  await waitForText('what if then');
});

test('a short answer that is typed right after a click on a reply is sent', async () => {
  const chat = await openNewChat();
  await enter('say Shall I?');
  const reply = page.getByText('Shall I?', { exact: true });
  await reply.waitFor();
  await stopButton.waitFor({ state: 'detached' });
  await reply.click();
  await page.keyboard.type('say yes');
  await page.keyboard.press('Enter');
  await waitForTranscript(chat, 'say Shall I?', 'Shall I?', 'say yes', 'yes');
});

test('who renames a chat and writes on at once loses no letter', async () => {
  const { id } = await openNewChat();
  const release = await holdRequests(page, `**/api/conversations/${id}`);
  await page.locator('main').getByRole('button', { name: 'A chat', exact: true }).click();
  await page.getByPlaceholder('Please enter a new name').waitFor();
  await page.keyboard.type('Re');
  // Safari's, at the end of a composition: it belongs to the input method.
  const session = await page.context().newCDPSession(page);
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 });
  await page.keyboard.type('named');
  await page.keyboard.press('Enter');
  await page.keyboard.type('and ');
  release();
  await page.locator('main').getByRole('button', { name: 'Renamed', exact: true }).waitFor();
  await page.keyboard.type('on');
  await waitForText('and on');
});

test("who closes the menu of a chat's row, or renames the chat from it, writes on in the chat", async () => {
  await openNewChat();
  const row = page.locator('[data-history-row]').filter({ has: page.locator('[aria-current="page"]') });
  const rename = page.getByRole('menuitem', { name: 'Rename' });
  const openMenu = async () => {
    await row.hover();
    await row.locator('[aria-haspopup="menu"]').click();
    await rename.waitFor();
  };
  await openMenu();
  await page.keyboard.press('Escape');
  await rename.waitFor({ state: 'hidden' });
  await page.keyboard.type('this ', { delay: 40 });
  await openMenu();
  await rename.click();
  await page.getByRole('dialog').locator('input:focus').fill('Renamed');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  await page.keyboard.type('and that', { delay: 40 });
  await waitForText('this and that');
  await text.fill('');
});

test('no ring stands around what a click has opened, though the person was typing', async () => {
  await openNewChat();
  const getRing = (selector: string) =>
    page.locator(selector).evaluate((element) => getComputedStyle(element).outlineStyle);
  await text.press('a');
  await page.locator('aside').getByRole('button', { name: 'Scheduled Tasks' }).click();
  assert.equal(await getRing('h1:focus'), 'none');
  await page.keyboard.press('Shift');
  assert.equal(await getRing('h1:focus'), 'solid');
});

test('what is typed while nothing takes it goes into the text of the page', async () => {
  await openNewChat();
  await enter('say A reply to read');
  await page.getByText('A reply to read', { exact: true }).click();
  await page.keyboard.type('after a click on a reply', { delay: 20 });
  await page.keyboard.press('Control+Backspace');
  await page.keyboard.type('reply');
  await page.getByText('A reply to read', { exact: true }).click();
  await page.keyboard.type(', once more');
  await text.click();
  await waitForText('after a click on a reply, once more');
  await text.fill('');
  const home = page.getByTestId('guid-input');
  const dropFocus = () => page.evaluate(() => document.querySelector<HTMLElement>(':focus')?.blur());
  await dropFocus();
  await page.keyboard.type('to the chat', { delay: 20 });
  await waitForText('to the chat');
  await dropFocus();
  await page.keyboard.press('Control+t');
  await home.and(page.locator(':focus')).waitFor();
  await dropFocus();
  await page.keyboard.type('to a new one');
  await waitFor('the words at home', async () => (await home.inputValue()) === 'to a new one');
  await home.fill('');
});

test('Enter presses the button that has the focus, also after a letter, which goes nowhere', async () => {
  await openNewChat();
  await page.getByRole('button', { name: 'Scheduled Tasks' }).focus();
  await page.keyboard.type('a');
  await page.keyboard.press('Enter');
  await waitFor('the page', () => app.currentRoute() === '/scheduled');
  await page.goBack();
  await waitForText('');
});

test('what is typed right after a key of the window goes where the key leads, and not into the text left behind', async () => {
  await openNewChat();
  for (const [keys, code] of [
    ['Control+f', 'MinimapPanel'],
    ['Control+Shift+F', 'SearchDialog'],
  ] as const) {
    const release = await holdRequests(page, `**/assets/${code}-*.js`);
    await text.press(keys);
    await page.keyboard.type('needle');
    await page.keyboard.press('Enter');
    release();
    const field = page.getByRole('dialog').locator('input');
    await waitFor('the words to arrive', async () => (await field.inputValue()) === 'needle');
    assert.equal(await text.inputValue(), '');
    await page.keyboard.press('Escape');
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    await composer.locator('textarea:focus').waitFor();
  }

  await page.reload();
  await text.click();
  const releaseSearch = await holdRequests(page, '**/assets/SearchDialog-*.js');
  await page.getByRole('button', { name: 'Search messages' }).first().click();
  await page.keyboard.type('by click');
  assert.equal(await text.inputValue(), '');
  releaseSearch();
  await page.getByRole('dialog').locator('input[value="by click"]').waitFor();
  // The button that was clicked would show its tooltip once the dialog is gone, and that takes the next Escape.
  await page.mouse.move(0, 0);
  await page.keyboard.press('Escape');
  await composer.locator('textarea:focus').waitFor();

  await text.press('Control+Shift+F');
  await page.getByRole('dialog').locator('input:focus').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.type('while it closes');
  await waitForText('while it closes');
  await text.fill('');

  const { id } = await createConversation(backend, { name: 'Next', assistant: { id: assistant.id } });
  await page.locator('aside').getByText('Next', { exact: true }).waitFor();
  const release = await holdRequests(page, `**/api/conversations/${id}`);
  await text.press('Control+Shift+Tab');
  await page.keyboard.type('for the next');
  release();
  await waitForText('for the next');
  assert.equal(app.currentRoute(), `/conversation/${id}`);

  const home = page.getByTestId('guid-input');
  await text.press('Control+t');
  await home.press('Control+t');
  await page.keyboard.type('for a new chat');
  await waitFor('the words at home', async () => (await home.inputValue()) === 'for a new chat');
});

for (const { name, first, isStopped } of [
  { name: 'a double click on Send does not stop the reply that it has begun', first: 1, isStopped: false },
  { name: 'who sends by key and clicks on Stop at once is heard', first: 0, isStopped: true },
]) {
  test(name, async () => {
    const chat = await openNewChat();
    await text.fill('wait 1000 ; say done');
    await composer.getByRole('button', { name: /^Send now/ }).click({ trial: true });
    await composer.getByRole('button', { name: /^Send now/ }).evaluate((button, first) => {
      const click = (target: Element, detail: number) =>
        target.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }));
      return new Promise<void>((resolve) => {
        new MutationObserver((_, observer) => {
          const stop = document.querySelector('.sendbox-panel [aria-label="Stop"]');
          if (!stop) return;
          observer.disconnect();
          click(stop, first + 1);
          resolve();
        }).observe(document.body, { childList: true, subtree: true });
        click(button, first);
      });
    }, first);
    await waitForTranscript(chat, 'wait 1000 ; say done', ...(isStopped ? [] : ['done']));
  });
}

test('who stops a reply by key writes on, and a blank does not send what is half written', async () => {
  const chat = await openNewChat();
  await enter('wait');
  await stopButton.waitFor();
  await text.fill('half');
  await stopButton.press('Enter');
  // A screen reader passes letters on only where a text has the focus.
  await composer.locator('textarea:focus').waitFor();
  await stopButton.waitFor({ state: 'detached' });
  await page.keyboard.type(', and more');
  await waitForText('half, and more');
  await waitForTranscript(chat, 'wait');
});

test('a turn that ended while its chat was left holds up no message', async () => {
  const chat = await openNewChat();
  await enter('wait');
  await stopButton.waitFor();
  await leave();
  await endTurn(chat);
  const release = await holdRequests(page, `**/api/conversations/${chat.id}`);
  await app.visit(`/conversation/${chat.id}`);
  await text.fill('say more');
  await text.press('Enter');
  await waitForTranscript(chat, 'wait', 'say more', 'more');
  release();
});

test('a click on a disabled button or beside the text leaves the keys in the composer', async () => {
  await openNewChat();
  const send = await composer.getByRole('button', { name: /^Send now/ }).boundingBox();
  assert.ok(send);
  await page.mouse.click(send.x + send.width / 2, send.y + send.height / 2);
  await page.keyboard.type('still ');
  await page.evaluate(() => document.querySelector<HTMLElement>(':focus')?.blur());
  await page.mouse.click(send.x - 200, send.y + send.height / 2);
  await page.keyboard.type('here');
  await waitForText('still here');
  await text.fill('');
});

test('a message leaves the text with Enter, and only one that fails comes back, ahead of what was typed since', async () => {
  const chat = await openNewChat();
  for (const [word, end, left] of [
    ['refused', 'fail', 'say refused\n\nnext'],
    ['slowly', 'deliver', 'next'],
  ] as const) {
    const held = await interceptSend(word);
    await text.fill(`say ${word}`);
    await text.press('Enter');
    await composer.getByText(`say ${word}`, { exact: true }).waitFor();
    await text.press('Enter');
    await text.press('Home');
    await text.pressSequentially('next');
    await held.waitForArrival();
    held.release(end);
    await composer.locator('[aria-busy][aria-label^=Send]').waitFor({ state: 'detached' });
    assert.equal(await text.inputValue(), left);
  }
  await waitForTranscript(chat, 'say slowly', 'slowly');

  // Whoever quits at once leaves no time to save it later.
  await text.fill('say at once');
  const saved = await text.evaluate((area) => {
    area.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
    return localStorage.getItem('orvel.drafts');
  });
  assert.match(saved ?? '', /"leaving":\[{"content":"say at once"/);

  // Nor would it stand in the Draft box alone.
  await composer.locator('[aria-busy][aria-label^=Send]').waitFor({ state: 'detached' });
  await text.fill('for later');
  const left = await text.evaluate(async (area) => {
    const isQueued = () => Object.values(localStorage).some((value) => value.includes('"input":"for later"'));
    area.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey: true, bubbles: true, cancelable: true }));
    do await new Promise((resolve) => setTimeout(resolve));
    while (!isQueued());
    return localStorage.getItem('orvel.drafts');
  });
  assert.doesNotMatch(left ?? '', /for later/);
});

test('a message whose answer is lost runs once, also when it is sent again after an outage or a reload', async () => {
  const chat = await openNewChat();
  const pass = (route: Route) => chat.call('POST', '/messages', route.request().postDataJSON());
  const loseAnswers = (times: number) =>
    page.route('**/messages', (route) => pass(route).then(() => route.abort()), { times });

  // The window tries twice, and then asks whether the message has arrived.
  await loseAnswers(2);
  await enter('say one');
  await text.pressSequentially('next');
  await waitForTranscript(chat, 'say one', 'one');
  await composer.locator('[aria-busy][aria-label^=Send]').waitFor({ state: 'detached' });
  await waitForText('next');

  await loseAnswers(2);
  await page.route('**/messages/*', (route) => route.abort(), { times: 1 });
  await text.fill('say two');
  await text.press('Enter');
  await waitForTranscript(chat, 'say one', 'one', 'say two', 'two');
  // It hears of the end of the turn by itself.
  await composer.locator('[aria-busy][aria-label^=Send]').waitFor({ state: 'detached' });
  await stopButton.waitFor({ state: 'detached' });
  assert.equal(await text.inputValue(), 'say two');
  await page.getByText('Connection failed').first().waitFor();
  await text.press('Enter');
  await waitForText('');

  async function reloadBeforeAnswer(send: () => Promise<void>): Promise<void> {
    const held = Promise.withResolvers<void>();
    await page.route('**/messages', (route) => pass(route).then(() => held.resolve()), { times: 1 });
    await send();
    await held.promise;
    await page.reload();
    await text.waitFor();
  }
  await reloadBeforeAnswer(async () => {
    await text.fill('say three');
    await text.press('Enter');
  });
  await waitForText('');
  await enqueue('say four', 'say five');
  await reloadBeforeAnswer(() => draftBox.getByRole('button', { name: 'Toggle send mode' }).click());
  const said = ['one', 'two', 'three', 'four', 'five'].flatMap((word) => [`say ${word}`, word]);
  await waitForTranscript(chat, ...said);
  await draftBox.waitFor({ state: 'detached' });
});

test('what follows by Enter while a message is on its way leaves after it, into the turn or the Draft box', async () => {
  const chat = await openNewChat(steerable.id);
  // An agent that still starts takes nothing more.
  await enter('say ready');
  await waitForTranscript(chat, 'say ready', 'ready');
  for (const [first, key] of [
    ['wait ; say first', 'Enter'],
    ['again', 'ControlOrMeta+Enter'],
  ] as const) {
    const held = await interceptSend(first);
    await text.fill(first);
    await text.press('Enter');
    await held.waitForArrival();
    await text.pressSequentially('second');
    await text.press(key);
    await text.pressSequentially('third');
    assert.equal(await text.inputValue(), 'second\nthird');
    held.release('deliver');
    await waitForText('third');
  }
  await waitForQueue('second');
  await waitFor('both messages', async () => {
    const sent = (await chat.rows()).flatMap((row) =>
      row.type === 'text' && row.position === 'right' ? [row.content.content] : [],
    );
    return String(sent) === 'say ready,wait ; say first,second,again';
  });
  await endTurn(chat);
});

test('the Enter that confirms a composition sends nothing, and the arrow keys recall what was sent', async () => {
  const chat = await openNewChat();
  await text.fill('say ');
  const session = await page.context().newCDPSession(page);
  await session.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 13 });
  await session.send('Input.insertText', { text: '你' });
  await text.press('Enter');
  await waitForTranscript(chat, 'say 你', '你');
  await waitForText('');

  // Who composes on while the message is on its way keeps their place.
  const held = await interceptSend('say 好');
  await text.fill('say 好');
  await text.press('Enter');
  await held.waitForArrival();
  await session.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
  held.release('deliver');
  await waitForTranscript(chat, 'say 你', '你', 'say 好', '好');
  await session.send('Input.imeSetComposition', { text: 'nih', selectionStart: 3, selectionEnd: 3 });
  await session.send('Input.insertText', { text: '你好' });
  await waitForText('你好');

  await text.fill('half a thought');
  await text.press('ArrowUp');
  await waitForText('half a thought');
  // Now the caret can go up no further.
  await text.press('ArrowUp');
  await waitForText('say 好');
  await text.press('Escape');
  await waitForText('half a thought');

  // Until it has drawn, a busy browser holds timers back, but no keys.
  await text.evaluate(async (area: HTMLTextAreaElement) => {
    const press = async (key: string) =>
      area.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
    await press('ArrowUp');
    area.setSelectionRange(0, 0);
    await press('ArrowUp');
    await press('Escape');
    await new Promise((resolve) => setTimeout(resolve));
  });
  assert.equal(await text.inputValue(), 'half a thought');

  // Who sends an earlier prompt again, or leaves while leafing, finds their own words.
  async function recall(): Promise<void> {
    await text.press('ArrowUp');
    await text.press('ArrowUp');
    await waitForText('say 好');
  }
  await recall();
  const again = await interceptSend('say 好');
  await text.press('Enter');
  await waitForText('half a thought');
  // On a slow line nobody sees that the prompt has left.
  await page.waitForTimeout(2_000);
  await text.press('Enter');
  assert.equal(await text.inputValue(), 'half a thought');
  again.release('deliver');
  await recall();
  await page.getByText('New Chat').first().click();
  await page.getByTestId('guid-input').waitFor();
  await page.goBack();
  await waitForText('half a thought');
});

test('a look through former prompts costs nothing of what was being written', async () => {
  const chat = await openNewChat();
  await enter('say one');
  await waitForTranscript(chat, 'say one', 'one');
  const own = 'say first line\nsecond line\nthird line';
  const picture = composer.getByLabel('Remove picture.png');
  await text.fill(own);
  await text.evaluate((area) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['x'], 'picture.png', { type: 'image/png' }));
    area.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  });
  await picture.waitFor();

  async function leaf(): Promise<void> {
    await text.press('ControlOrMeta+Home');
    await text.press('ArrowUp');
    await waitForText('say one');
    await picture.waitFor({ state: 'detached' });
  }

  // What erases the prompt stops before the own words.
  await text.fill('say nothing');
  await text.press('Home');
  await text.press('ArrowUp');
  await waitForText('say one');
  for (let letter = 0; letter < 12; letter += 1) await page.keyboard.down('Backspace');
  await page.keyboard.up('Backspace');
  assert.equal(await text.inputValue(), 'say nothing');
  await text.fill(own);

  // Held down, the key only leads to the top.
  for (let line = 0; line < 8; line += 1) await page.keyboard.down('ArrowUp');
  await page.keyboard.up('ArrowUp');
  assert.equal(await text.inputValue(), own);

  await leaf();
  await page.reload();
  await waitForText(own);
  await picture.waitFor();

  await leaf();
  await text.press('Enter');
  await waitForTranscript(chat, 'say one', 'one', 'say one', 'one');
  await waitForText(own);
  await picture.waitFor();
  // Only an Enter that is still down belongs to the prompt.
  await text.press('Shift+Enter');
  await waitForText(`${own}\n`);
  await text.fill(own);

  await leaf();
  await text.press('ControlOrMeta+z');
  await waitForText(own);
  await picture.waitFor();
  // The Enter that sent the prompt may have been a double one.
  await text.press('End');
  await text.press('Enter');
  await waitForText('');
  await picture.waitFor({ state: 'detached' });
});

test('who writes on while a side question is answered keeps both, and a question without an answer comes back', async () => {
  await openNewChat((await findAssistantOf(backend, 'claude')).id);
  await enter('say Hello');
  await page
    .getByTestId('acp-sendbox')
    .getByRole('button', { name: /^Send now/ })
    .waitFor();
  await enter('/btw slow 20 50');
  const answer = page.getByRole('dialog', { name: 'Side Question' });
  await answer.waitFor();
  await page.keyboard.type('and then', { delay: 60 });
  await answer.getByText(/word19/).waitFor();
  assert.equal(await text.inputValue(), 'and then');
  await page.keyboard.press('Escape');
  await answer.waitFor({ state: 'detached' });

  await page.route('**/side-question', (route) => route.abort());
  await enter('/btw why?');
  await answer.getByText('Failed to answer').waitFor();
  // At first the panel hears no keys.
  await waitFor('the answer to close', () => page.keyboard.press('Escape').then(() => answer.isHidden()));
  await waitForText('/btw why?');
});

test('each conversation keeps its own draft', async () => {
  const first = await openNewChat();
  await text.fill('first\ndraft');
  await openNewChat();
  await waitForText('');
  await open(first);
  await page.keyboard.type(' goes on');
  await waitForText('first\ndraft goes on');
});

test('the slash menu inserts a command of the agent and exports without overwriting a file', async () => {
  // What is exported from a chat without a project must outlast the chat.
  const passing = await openNewChat();
  await enter('/exp');
  await composer.getByRole('option', { name: 'Save to file' }).click();
  await composer.getByText(/^Save path: .*Desktop/).waitFor();
  assert.equal(await composer.getByText(passing.workspace).count(), 0);

  const workspace = join(app.userDataDir, 'exported');
  mkdirSync(workspace);
  const chat = await openNewChat(assistant.id, { workspace, custom_workspace: true });
  await enter('say hello');
  await waitForTranscript(chat, 'say hello', 'hello');
  await text.fill('/');
  await composer.getByRole('option', { name: '/recall' }).waitFor();
  await text.pressSequentially('CALL');
  await text.press('Tab');
  await waitForText('/recall ');

  writeFileSync(join(chat.workspace, 'notes.txt'), 'mine');
  await enter('/exp');
  await composer.getByRole('option', { name: 'Save to file' }).click();
  await composer.getByLabel('Enter filename').fill('notes');
  await page.keyboard.press('Enter');
  const exported = join(chat.workspace, 'notes (2).txt');
  await page.getByText(exported).waitFor();
  assert.match(readFileSync(exported, 'utf8'), /^Conversation: A chat\n.*\n\nUser:\nsay hello\n\nAssistant:\nhello$/s);
  assert.equal(readFileSync(join(chat.workspace, 'notes.txt'), 'utf8'), 'mine');
});

test('a selected skill reaches the agent with its text, also from the queue', async () => {
  const chat = await openNewChat();
  await composer.getByRole('button', { name: 'Skills' }).click();
  const skill = page.getByRole('menuitemcheckbox', { name: 'Skill creator' });
  await skill.click();
  // Who writes on, here with an input method, sees the text again.
  const session = await page.context().newCDPSession(page);
  await session.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
  await skill.waitFor({ state: 'hidden' });
  await enqueue('Queued');
  await enter('Direct');
  await draftBox.getByRole('button', { name: 'Toggle send mode' }).click();
  for (const word of ['Direct', 'Queued']) {
    const echo = new RegExp(`^You said: ${word}\n\n<user_selected_skills>.*# Create a skill`, 's');
    await waitFor(`the skill after "${word}"`, async () =>
      (await chat.rows()).some((row) => row.type === 'text' && echo.test(row.content.content)),
    );
  }
});

test('a file that cannot be uploaded is named', async () => {
  await openNewChat();
  await page.route('**/api/fs/upload', (route) => route.abort());
  await text.evaluate((area) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File([''], 'lost.txt'));
    area.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }));
  });
  await page.getByText('Upload failed: lost.txt').waitFor();
  await text.evaluate((area) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([''], 'walk.mov'));
    area.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  await page.getByText('walk.mov can’t be pasted').waitFor();
});

test('dropped and pasted files reach the agent, and the message shows them as chips', async () => {
  const chat = await openNewChat();
  await text.evaluate((area) => {
    const holding = (name: string) => {
      const transfer = new DataTransfer();
      transfer.items.add(new File([`inside ${name}`], name));
      return transfer;
    };
    for (const name of ['dropped.zip', 'unwanted.txt'])
      area.dispatchEvent(new DragEvent('drop', { dataTransfer: holding(name), bubbles: true }));
    area.dispatchEvent(new ClipboardEvent('paste', { clipboardData: holding('pasted.txt'), bubbles: true }));
    // A picture of the chat that moves a little at a click.
    const own = { dataTransfer: holding('own.png'), bubbles: true };
    for (const type of ['dragstart', 'drop']) document.querySelector('main')?.dispatchEvent(new DragEvent(type, own));
    const beside = new DragEvent('drop', { dataTransfer: holding('beside.txt'), bubbles: true, cancelable: true });
    document.querySelector('main')?.dispatchEvent(beside);
    if (!beside.defaultPrevented) throw new Error('The browser would open the file');
  });
  for (const name of ['dropped.zip', 'pasted.txt', 'beside.txt']) await composer.getByLabel(`Remove ${name}`).waitFor();
  await composer.getByLabel('Remove unwanted.txt').click();
  await page.keyboard.type('context');
  await page.keyboard.press('Enter');

  const messages = page.locator('.conversation-messages');
  for (const name of ['dropped.zip', 'pasted.txt']) await messages.getByText(name, { exact: true }).waitFor();
  assert.equal(await messages.getByText('KEST_FILES').count(), 0);
  const links = await waitFor('the prompt', async () => JSON.stringify(await chat.rows()).match(/file:[^\\"]+/g));
  const contents = links.map((link) => readFileSync(new URL(link), 'utf8'));
  assert.deepEqual(contents.sort(), ['inside beside.txt', 'inside dropped.zip', 'inside pasted.txt']);
});

test('a keyboard reaches the text also in a window as narrow as a phone', async () => {
  await page.setViewportSize({ width: 700, height: 800 });
  const chat = await openNewChat();
  await page.keyboard.type('beside another window', { delay: 20 });
  await waitForText('beside another window');
  for (const width of [1200, 700]) {
    await page.setViewportSize({ width, height: 800 });
    await page.keyboard.type(` at ${width}`, { delay: 20 });
  }
  await waitForText('beside another window at 1200 at 700');

  await text.fill('');
  writeFileSync(join(chat.workspace, 'plan.md'), '# The plan');
  await chat.talk(`say [plan](${join(chat.workspace, 'plan.md')})`);
  await page.getByRole('button', { name: 'plan', exact: true }).click();
  const panel = page.getByTestId('preview-panel');
  await panel.getByRole('heading', { name: 'The plan' }).click();
  await page.keyboard.type('behind a document', { delay: 40 });
  await waitForText('behind a document');
});
