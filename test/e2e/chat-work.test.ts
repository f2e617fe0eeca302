/*
 * Drives the chat page in a browser with two kinds of agent: one whose model is a local provider
 * stub, and a scripted one that carries out the commands in the message it is sent. A test queues
 * model answers with stub.reply, and when the queue is empty the shared respond function answers.
 * Promises passed as holdUntil keep an answer back until the test has brought the page into the
 * state it needs. Application, page and stub are shared, so a test that changes the window's size
 * has to put it back.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Locator } from 'playwright-core';
import sharp from 'sharp';
import type { ApiConversation } from '../../src/common/records/conversation.ts';
import type { ModelProvider } from '../../src/common/records/provider.ts';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { doubleClickFirst } from '../support/double-click.ts';
import { STUB_MODEL, type StubReply, startProviderStub } from '../support/provider-stub.ts';
import { PICTURE } from '../support/scripted-agent/samples.ts';
import { findAssistantOf, registerScriptedAgent } from '../support/scripted-conversation.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

/**
 * Gets the last message of a model request as JSON text. The stub calls it through an arrow
 * function, so a test can assign another function here and have it used from the next request on.
 */
let respond = (_lastMessage: string): StubReply => ({ text: 'Done.' });
const [app, stub] = await Promise.all([
  startApplication(),
  startProviderStub({ respond: ({ body }) => respond(JSON.stringify(body.messages?.at(-1))) }),
]);
// The stub is stopped even when stopping the application fails, as it could otherwise keep the
// test process alive.
after(() => app.stop().finally(stub.stop));
const { page } = app;
const chat = driveChatPage(app);
const scripted = (await registerScriptedAgent(app.backend)).assistant.id;
const kestrix = (await findAssistantOf(app.backend, 'kestrix')).id;
const provider = await app.backend.call<ModelProvider>('POST', '/api/providers', stub.provider);
await page.setViewportSize({ width: 1200, height: 800 });
// The agent and the provider were added through the backend after the page had opened, so the
// window has to load them.
await page.reload();

const shown = (text: string | RegExp) => chat.messages.getByText(text);
/**
 * Waits instead of checking once, because focus can move a moment after the click or key that
 * causes it.
 */
const hasFocus = (locator: Locator) =>
  waitFor('the focus', () => locator.evaluate((node) => node === document.activeElement));
const write = (path: string, content: string) => ({ name: 'WriteFile', input: { path, content } });
/**
 * The permission decides whether a tool call waits for an answer: tests with "default" click
 * through permission cards, and those with "yolo" or "auto_edit" expect none for the tools they
 * call.
 */
const withEngine = (permission: string) => ({
  model: { provider_id: provider.id, model: STUB_MODEL },
  assistant: { id: kestrix, conversation_overrides: { permission } },
});

/**
 * The function inside evaluate runs in the browser and sees nothing of this file, so the content
 * goes in as an argument, a picture as base64 text. The focus is taken away first and the event is
 * sent to the body, so the composer is not its target. A scripted paste event inserts nothing by
 * itself: what arrives in the composer was put there by the page's own listener.
 */
function pasteOutside(content: { text: string } | { picture: string }): Promise<void> {
  return page.evaluate((given) => {
    const clipboardData = new DataTransfer();
    if ('text' in given) clipboardData.setData('text/plain', given.text);
    else {
      const bytes = Uint8Array.from(atob(given.picture), (character) => character.charCodeAt(0));
      clipboardData.items.add(new File([bytes], 'image.png', { type: 'image/png' }));
    }
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  }, content);
}

test('an edit shows its diff and a script its lines before the answer, and the keyboard goes back to the composer', async () => {
  const { extra } = await chat.open(kestrix, withEngine('default'));
  // The file has to be in the conversation's workspace before the agent reads and edits it.
  const file = join(extra.workspace ?? '', 'cart.ts');
  writeFileSync(file, 'let total = 0;\ntotal += price;\nreturn total;\n');
  const firstToken = Promise.withResolvers<void>();
  // The doubled backslashes reach the shell as \033, which printf turns into the codes for green
  // and for normal letters.
  const command = 'cat cart.ts\nprintf "\\033[32mPASS\\033[0m"';
  stub.reply({
    holdUntil: firstToken.promise,
    toolCalls: [
      { name: 'ReadFile', input: { path: 'cart.ts' } },
      { name: 'Edit', input: { path: 'cart.ts', old_string: 'price', new_string: 'price * count' } },
      { name: 'Shell', input: { command } },
    ],
  });
  await chat.send('Mend the cart');
  await page.getByTestId('reply-pending').waitFor();
  // Released only after the pending sign was seen; an immediate answer could replace it before the
  // test looked.
  firstToken.resolve();

  const card = page.getByTestId('message-permission-card');
  await card.getByTestId('diff-view').getByText('total += price * count;').waitFor();
  // The diff is a proposal: as long as nobody has allowed the edit, the file on disk is unchanged.
  assert.doesNotMatch(readFileSync(file, 'utf8'), /count/);
  await card.getByRole('button', { name: /allow once/i }).press('Enter');
  await card.locator('pre', { hasText: 'cat cart.ts' }).waitFor();
  // The same locator now finds the card of the shell command, which the wait for its text made
  // sure of. After this last answer no card is left, and the focus has to return to the message
  // field.
  await card.getByRole('button', { name: /allow once/i }).press('Enter');
  await hasFocus(chat.input);

  await chat.waitUntilIdle();
  await page.getByTestId('tool-step').last().getByRole('button').click();
  // Between the file's last line and PASS only white space may stand, and nothing after it, so
  // colour codes left in the output would fail the match.
  await shown(/return total;\s+PASS$/).waitFor();
});

test('a double click allows one command, and not the next one unseen', async () => {
  await chat.open(kestrix, withEngine('default'));
  const run = (command: string) => ({ toolCalls: [{ name: 'Shell', input: { command } }] });
  stub.reply(run('echo first'), run('echo second'), { text: 'Both ran.' });
  await chat.send('Run them');
  // The second click can land where the button for the next command appears. That command must
  // still be asking afterwards, and runs only after the separate click below.
  await doubleClickFirst(chat.messages.getByRole('button', { name: /allow once/i }));
  await page.getByTestId('message-permission-card').getByText('echo second').waitFor();
  await chat.messages.getByRole('button', { name: /allow once/i }).click();
  await shown('Both ran.').waitFor();
});

test('an agent of the protocol shows its diff too, also when it asks after its turn', async () => {
  await chat.open(scripted);
  // The message is a small script with its steps parted by semicolons. The step marked "later"
  // asks for permission once the turn is over.
  await chat.send('say Started ; later write notes.txt quince');
  const card = page.getByTestId('message-acp-permission-card');
  await card.getByTestId('diff-view').getByText('quince').waitFor();
  await card.getByRole('button', { name: 'Allow once' }).click();
  await shown('I wrote notes.txt.').waitFor();
  await chat.waitUntilIdle();
});

test('a plan that waits for approval can be read before the answer, by a window that saw it come and by a later one', async () => {
  await chat.open(scripted);
  await chat.send('propose');
  // Each pass ends with a reload, so the first id is the card as it arrived live and the second is
  // the card as a fresh window draws it. The second reload comes before the answer too, so the
  // button that is clicked belongs to a plan that has outlived two reloads.
  for (const card of ['message-acp-permission-card', 'message-permission-card'].map((id) => page.getByTestId(id))) {
    await card.getByRole('heading', { name: 'Mend the cart' }).waitFor();
    await card.getByText('price', { exact: true }).waitFor();
    await page.reload();
  }
  await page.getByRole('button', { name: 'No, keep planning' }).click();
  await shown('You chose stay.').waitFor();
});

test('an agent opens a file of its workspace beside the chat, where it follows the next write', async () => {
  await chat.open(kestrix, withEngine('yolo'));
  const open = (path: string) => ({ name: 'mcp__orvel__orvel_open_preview', input: { path } });
  const panel = page.getByTestId('preview-panel');
  // The calls run in order: the file must exist before it is opened. The last path leaves the
  // workspace and has to be refused without closing the preview of the first.
  stub.reply({ toolCalls: [write('plan.md', '# First plan'), open('plan.md'), open('../plan.md')] });
  await chat.send('Show me a plan');
  await panel.getByRole('heading', { name: 'First plan' }).waitFor();
  await shown('Done.').waitFor();
  await chat.waitUntilIdle();
  // The refusal goes back to the model as a tool result, so it is found at the end of the newest
  // request. Waiting for the idle state first makes sure that this request has been made.
  assert.match(String(stub.requests.at(-1)?.body.messages?.at(-1)?.content), /is outside/);

  // This time the file is only written and not opened again, so the new heading can come only from
  // a preview that follows the file.
  stub.reply({ toolCalls: [write('plan.md', '# Second plan')] });
  await chat.send('Change it');
  await panel.getByRole('heading', { name: 'Second plan' }).waitFor();
  await panel.locator('[data-refresh-state="idle"]').waitFor();
});

/** Has the agent write a file, and open it beside the chat. */
function askForFile(path: string, content: string, holdUntil?: Promise<void>): Promise<void> {
  // Returns without waiting for the agent's answer. Callers rely on this when they pass a
  // holdUntil that they resolve only later.
  const open = { name: 'mcp__orvel__orvel_open_preview', input: { path } };
  stub.reply({ holdUntil, toolCalls: [write(path, content), open] });
  return chat.send(`Show me ${path}`);
}

test('a file that an agent opens does not take the keyboard from somebody who writes in another', async () => {
  await chat.open(kestrix, withEngine('yolo'));
  const panel = page.getByTestId('preview-panel');
  const editor = panel.locator('.cm-content');
  await askForFile('notes.txt', 'pears');
  await editor.waitFor();
  await chat.waitUntilIdle();

  const isWriting = Promise.withResolvers<void>();
  await askForFile('report.md', '# Report', isWriting.promise);
  await editor.click();
  // A click puts the caret wherever it hits, so the key moves it behind "pears" before more is
  // typed.
  await page.keyboard.press('ControlOrMeta+End');
  await page.keyboard.type(' and ');
  isWriting.resolve();
  const tab = panel.getByRole('tab', { name: 'report.md' });
  // The second half is typed only when the new tab is there, since a stolen focus would show only
  // then. "pears", " and " and "quinces" must end up together in the editor, and the composer must
  // stay empty.
  await tab.waitFor();
  await page.keyboard.type('quinces');
  assert.deepEqual([await editor.innerText(), await chat.input.inputValue()], ['pears and quinces', '']);
  await tab.click();
  await panel.getByRole('heading', { name: 'Report' }).waitFor();
});

test("in half of a laptop's screen, a file beside the chat leaves the message field and its own buttons in sight", async (context) => {
  const setLetters = (size: string) =>
    page.evaluate((value) => document.documentElement.style.setProperty('--app-font-size', value), size);
  // A hook restores the letters and the window even when an assertion fails, so the tests that
  // follow on this page keep their layout.
  context.after(async () => {
    await setLetters('14px');
    await page.setViewportSize({ width: 1200, height: 800 });
  });
  await page.setViewportSize({ width: 800, height: 800 });
  await chat.open(kestrix, withEngine('yolo'));
  await askForFile('report.md', '# Report');
  const panel = page.getByTestId('preview-region');
  // Gives the right edge of an element, for example 700 for one that starts at 500 and is 200
  // wide.
  const endOf = async (element: Locator) => {
    const { x = 0, width = 0 } = (await element.boundingBox()) ?? {};
    return x + width;
  };
  await panel.getByRole('heading', { name: 'Report' }).waitFor();
  assert.ok((await endOf(page.locator('.sendbox-panel'))) < ((await panel.boundingBox())?.x ?? 0));
  // Larger letters make the buttons wider while the window stays as it is. The Save button must
  // still end inside the panel.
  await setLetters('22px');
  assert.ok((await endOf(panel.getByRole('button', { name: 'Save' }))) <= (await endOf(panel)));
});

test('in a narrow window, a file that an agent opens does not cover what is being written', async (context) => {
  context.after(() => page.setViewportSize({ width: 1200, height: 800 }));
  await chat.open(kestrix, withEngine('yolo'));
  const isWriting = Promise.withResolvers<void>();
  await askForFile('report.md', '# Report', isWriting.promise);
  // The window becomes narrow while the answer is held back, so the file arrives in a layout
  // without room for both and during the typing.
  await page.setViewportSize({ width: 700, height: 800 });
  await chat.input.click();
  await page.keyboard.type('half a ');
  isWriting.resolve();
  const offer = page.getByRole('button', { name: 'View in preview panel' });
  // In a narrow window the agent's file is only offered by a button. Typing goes on after the
  // offer has appeared, which shows that it took neither the focus nor a letter: "half a " and
  // "thought" make one text.
  await offer.waitFor();
  await page.keyboard.type('thought');
  assert.equal(await chat.input.inputValue(), 'half a thought');
  await offer.click();
  await page.getByTestId('preview-panel').getByRole('heading', { name: 'Report' }).waitFor();
});

test('a file that an agent opens belongs to its own conversation, wherever the person is by then', async () => {
  const { id } = await chat.open(kestrix, withEngine('yolo'));
  const gone = Promise.withResolvers<void>();
  const open = { name: 'mcp__orvel__orvel_open_preview', input: { path: 'their-plan.md' } };
  stub.reply({ holdUntil: gone.promise, toolCalls: [write('their-plan.md', '# Their plan'), open] });
  await chat.send('Show me your plan');
  // The turn must be running before the other conversation is opened, so that the file arrives
  // while the person is elsewhere.
  await page.getByTestId('reply-pending').waitFor();
  await chat.open(scripted);
  gone.resolve();
  const panel = page.getByTestId('preview-panel');
  // The backend is asked, as the window now shows another conversation. The count below does not
  // wait, so it would prove nothing if it were taken before the file had been opened.
  await waitFor('the end of the turn', async () => {
    const { runtime } = await app.backend.call<ApiConversation>('GET', `/api/conversations/${id}`);
    return !runtime?.is_processing;
  });
  assert.equal(await panel.count(), 0);
  await chat.visit(id);
  await panel.getByRole('heading', { name: 'Their plan' }).waitFor();
});

test('a file that is published twice is one card, whose versions each give their own bytes', async () => {
  await chat.open(kestrix, withEngine('auto_edit'));
  const publish = { name: 'mcp__orvel__orvel_publish_output', input: { path: 'report.md', title: 'Report' } };
  // Both versions come from the same path, and the second write replaces the first text in the
  // workspace. "First draft" can therefore be shown later only if publishing kept its own copy.
  stub.reply({ toolCalls: [write('report.md', 'First draft'), publish, write('report.md', 'Second draft'), publish] });
  await chat.send('Write a report');
  await shown('Done.').waitFor();
  const card = chat.messages.getByRole('article', { name: 'Report' });
  // A locator must match exactly one element to be clicked, so a second card named Report would
  // fail here. The card starts with its newest version.
  await card.getByRole('button', { name: 'View details' }).click();
  await page.getByText('Second draft', { exact: true }).waitFor();
  await card.getByRole('button', { name: 'Version 2' }).click();
  await page.getByRole('menuitemradio', { name: 'Version 1' }).click();
  await card.getByRole('button', { name: 'View details' }).click();
  await page.getByText('First draft', { exact: true }).waitFor();
});

test('two agents that answer each other raise the loop guard, and "Stop both" stops them', async () => {
  const other = await chat.create(kestrix, { name: 'Pong', ...withEngine('yolo') });
  const { id } = await chat.open(kestrix, withEngine('yolo'));
  const never = new Promise(() => {});
  const tell = (conversation_id: string) => ({
    toolCalls: [{ name: 'mcp__orvel__orvel_send_message', input: { conversation_id, message: 'Your turn' } }],
  });
  // The order of the checks matters. The guard's text also arrives as a tool result, so it is
  // looked for first, and other tool results end the turn with "Sent.". What is left is a message
  // to pass on: "Play" does not name this conversation and goes to the other one; the other one
  // then reads that it comes from this conversation and writes back. The function stays in place
  // for the rest of the file, so later tests queue the model answers they need.
  respond = (last) => {
    // The promise never settles, so this turn is still running when the button is pressed and
    // there is something to stop.
    if (last.includes('too often')) return { text: 'Trying again', holdUntil: never };
    if (last.includes('"role":"tool"')) return { text: 'Sent.' };
    return tell(last.includes(`conversation ${id}`) ? id : other.id);
  };
  await app.backend.call('POST', `/api/conversations/${id}/messages`, {
    content: 'Play',
    sessions: [{ id: other.id }],
  });
  await shown('Trying again').waitFor();
  await shown(/From.*Pong/)
    .last()
    .waitFor();
  await page.getByRole('button', { name: 'Stop both conversations' }).click();
  await waitFor('both to rest', async () => (await app.backend.call('GET', '/api/conversations/active-count')) === 0);
});

test('what is pasted outside the composer goes into it, and an attached picture opens large', async () => {
  await chat.open(scripted);
  await hasFocus(chat.input);
  // Random noise hardly compresses, so the PNG is as heavy as a real photo, which a plain grey
  // picture would not be.
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const photo = sharp({ create: { width: 900, height: 600, channels: 3, background: 'grey', noise } }).png();
  const large = (await photo.toBuffer()).toString('base64');
  for (const number of [1, 2, 3]) {
    // Each pasted file is called image.png, and the composer numbers them. The second is the only
    // large one, so image-2.png is the one examined below.
    await pasteOutside({ picture: number === 2 ? large : PICTURE });
    await chat.composer.getByAltText(`image-${number}.png`).waitFor();
  }
  // The lines at the end that hold nothing but white space are dropped, while the space after
  // "Look" stays because it is on a line with text.
  await pasteOutside({ text: 'say Look \n  \n' });
  assert.equal(await chat.input.inputValue(), 'say Look ');

  // Line by line, this would take the window minutes.
  const log = '\t<a> &amp;  b\n'.repeat(10_000);
  await pasteOutside({ text: `${log}end\n` });
  assert.equal(await chat.input.inputValue(), `say Look ${log}end`);
  // One undo takes back the whole log and leaves the earlier paste.
  await chat.input.press('ControlOrMeta+z');
  assert.equal(await chat.input.inputValue(), 'say Look ');

  const widthOf = (image: Locator) => image.evaluate((node: HTMLImageElement) => node.naturalWidth);
  // The first pass looks at the picture in the composer. The second sends the message at its start
  // and looks at the same picture in the list.
  for (const place of [chat.composer, chat.messages]) {
    if (place === chat.messages) await chat.input.press('Enter');
    const thumbnail = place.getByAltText('image-2.png');
    // A window that draws many whole photos stands still.
    await waitFor('the small copy', async () => (await widthOf(thumbnail)) === 300);
    // With force, Playwright skips its check that the element itself would receive the click.
    await thumbnail.click({ force: true });
    await page.getByRole('button', { name: 'Zoom in' }).waitFor();
    const viewed = page.locator('.ant-image-preview img');
    await waitFor('the whole picture', async () => (await widthOf(viewed)) === 900);
    await page.keyboard.press('Escape');
    // The viewer must be gone before the next pass, which would otherwise find the old picture or
    // have its thumbnail covered.
    await viewed.waitFor({ state: 'detached' });
  }
});

test('a reply shows a picture from outside the workspace, and no other file', async () => {
  using folder = createTemporaryFolder();
  // The picture is a base64 text and is decoded as it is written. The folder lies outside the
  // workspace, and the two files differ in kind, so only the picture may arrive, embedded as a
  // data address.
  writeFileSync(join(folder.path, 'a.png'), PICTURE, 'base64');
  writeFileSync(join(folder.path, 'a.txt'), 'secret');
  await chat.open(scripted);
  await chat.send(`say ![Chart](${folder.path}/a.png) ![Notes](${folder.path}/a.txt)`);
  await chat.messages.locator('img[alt="Chart"][src^="data:image/png"]').waitFor();
  await shown('Failed to load image').waitFor();
});

test('selected text of a reply is quoted, and offers only the commands of editing', async () => {
  await chat.open(scripted);
  await chat.send('say Quinces ripen late.');
  const reply = page.getByTestId('message-text-left').getByText('Quinces ripen late.');
  await chat.waitUntilIdle();
  // Three clicks select the whole paragraph. The reply must be complete by then, as text that is
  // still arriving could disturb the selection.
  await reply.click({ clickCount: 3, position: { x: 20, y: 10 } });
  await page.getByTestId('selection-reply-toolbar').getByRole('button', { name: 'Reply' }).click();
  await chat.composer.getByText('Quinces ripen late.').waitFor();
  await hasFocus(chat.input);

  await reply.click({ clickCount: 3, position: { x: 20, y: 10 } });
  await reply.click({ button: 'right', position: { x: 20, y: 10 } });
  await page.getByRole('menuitem', { name: 'Copy' }).click();
  await chat.input.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Paste' }).click();
  // The value is the pasted text alone: the quote from before is kept beside the field and not in
  // it.
  await waitFor('the pasted text', async () => (await chat.input.inputValue()) === 'Quinces ripen late.');
});

test('a formula is copied and quoted as its source, without the words of the buttons beside it', async () => {
  await chat.open(scripted);
  await chat.send('say Some $10^6$ quinces.\n\n```python\nx = 1\n```\n\n$$x^2$$\n\nAll.');
  const formula = chat.messages.locator('.katex-html').first();
  await formula.waitFor();
  await chat.waitUntilIdle();
  const [from, to] = [await formula.boundingBox(), await shown(/^All\.$/).boundingBox()];
  assert.ok(from && to);
  // The drag begins inside the first formula, so "Some" is left out, and ends well to the right of
  // the last word to take all of it. A formula that is selected only in part must still give its
  // full source.
  await page.mouse.move(from.x + 3, from.y + 10);
  await page.mouse.down();
  await page.mouse.move(to.x + 100, to.y + 10, { steps: 5 });
  await page.mouse.up();
  await page.getByTestId('selection-reply-toolbar').getByRole('button', { name: 'Reply' }).waitFor();
  // A resize observer reports once when it starts and again when the element changes its size or
  // leaves the page. The handle keeps the counting function in the browser, where it can be asked
  // later.
  const countSizes = await chat.messages
    .locator('.katex-html')
    .last()
    .evaluateHandle((element) => {
      let count = 0;
      new ResizeObserver(() => count++).observe(element);
      return () => count;
    });
  // The first report comes a moment after observing begins. Waiting for it fixes the count at 1,
  // so that any later rise is due to the reply being drawn again.
  await waitFor('the first size', () => countSizes.evaluate((count) => count() === 1));
  await page.keyboard.press('ControlOrMeta+c');
  await page.getByTestId('selection-reply-toolbar').getByRole('button', { name: 'Reply' }).click();
  await chat.composer.getByText('$10^6$ quinces.').waitFor();
  assert.equal(await countSizes.evaluate((count) => count()), 1, 'the reply flickered');
  await chat.input.press('ControlOrMeta+v');
  // Runs of line breaks count as one, so the number of blank lines between the blocks is left
  // open. The four lines that remain must not contain the language name or a button's words from
  // the code block.
  const readLines = async () => (await chat.input.inputValue()).split(/\n+/);
  await waitFor('the pasted text', async () => (await readLines()).at(-1) === 'All.');
  assert.deepEqual(await readLines(), ['$10^6$ quinces.', 'x = 1', '$$x^2$$', 'All.']);
});

test('Ctrl+F finds a word in the whole conversation, and Enter goes to its turn', async () => {
  await chat.open(scripted);
  for (const word of ['apple', 'pear', 'ripe pear', 'plum']) {
    await chat.send(`say ${word}`);
    // Looks among the replies for the exact word, so that "pear" is not found in "ripe pear".
    await page.getByTestId('message-text-left').getByText(word, { exact: true }).waitFor();
    await chat.waitUntilIdle();
  }
  await page.keyboard.press('ControlOrMeta+f');
  const panel = page.getByRole('dialog', { name: 'Search conversation' });
  await panel.getByText('4 turns').waitFor();
  // Nothing is clicked before typing, so the dialog must have put the focus in its field. Capitals
  // find small letters: "pear" and "ripe pear" match, which makes 2 of 4 turns.
  await page.keyboard.type('PEAR');
  await panel.getByText('2/4').waitFor();
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await chat.messages.locator('[data-highlighted]').getByText('say ripe pear').waitFor();

  await page.getByTestId('message-anchor-rail-search').click();
  await panel.waitFor();
  await page.keyboard.press('Escape');
  await panel.waitFor({ state: 'detached' });
});

test('a message that is sent while reading further up brings the list to its end', async () => {
  await chat.open(scripted);
  await chat.send('markdown 6 5000 ; say That is all.');
  // The text also stands in the message that was sent, so the last match is the reply.
  await shown('That is all.').last().waitFor();
  await chat.waitUntilIdle();
  const toBottom = page.getByRole('button', { name: 'Scroll to bottom' });
  // The reply is long enough to scroll, and Home goes to its start. The button shows only away
  // from the end, so its disappearance below means that the list has moved down.
  await page.getByTestId('message-list-scroller').press('Home');
  await toBottom.waitFor();
  await chat.send('say Down here');
  await toBottom.waitFor({ state: 'detached' });
  await page.getByTestId('message-text-left').getByText('Down here').waitFor();

  await chat.waitUntilIdle();
  await page.getByTestId('message-list-scroller').press('Home');
  await toBottom.waitFor();
  await chat.input.fill('say From the box');
  // This key puts the text in the draft box instead of sending it, so sending from there is a
  // second way that must also bring the list down.
  await chat.input.press('ControlOrMeta+Enter');
  await page.getByRole('region', { name: 'Draft box' }).getByRole('button', { name: 'Send now' }).click();
  await toBottom.waitFor({ state: 'detached' });
  await page.getByTestId('message-text-left').getByText('From the box').waitFor();
});

test('a model whose provider is deleted takes no message, also no queued one, until another is chosen', async () => {
  // A provider of its own, so that deleting it leaves the shared one to switch to.
  const own = await app.backend.call<ModelProvider>('POST', '/api/providers', {
    ...stub.provider,
    name: 'Short-lived',
  });
  // The model comes after the spread and so replaces the one that withEngine sets.
  await chat.open(kestrix, { ...withEngine('default'), model: { provider_id: own.id, model: STUB_MODEL } });
  const deleted = Promise.withResolvers<void>();
  stub.reply({ text: 'One moment', holdUntil: deleted.promise });
  await chat.send('Begin');
  await shown('One moment').waitFor();
  await chat.input.fill('Go on');
  await chat.input.press('ControlOrMeta+Enter');
  const drafts = page.getByRole('region', { name: 'Draft box' });
  // From here on the draft is meant to go by itself when the turn ends. The provider is deleted
  // while the first answer is held back, so the draft's turn comes when its model is already gone.
  await drafts.getByRole('button', { name: 'Toggle send mode' }).click();
  await app.backend.call('DELETE', `/api/providers/${own.id}`);
  await chat.composer.getByRole('textbox', { name: `${STUB_MODEL} is no longer available` }).waitFor();
  deleted.resolve();
  await drafts.getByText('could not start').waitFor();

  await chat.composer.getByRole('button', { name: 'Select Model' }).click();
  // Both providers offered a model of this name. The click needs a single match, so the deleted
  // provider's entry must have left the menu.
  await page.getByRole('menuitemradio', { name: STUB_MODEL }).click();
  await chat.composer.getByRole('button', { name: STUB_MODEL }).waitFor();
  stub.reply({ text: 'I went on.' });
  // The draft that could not start was kept, and can be sent with the newly chosen model.
  await drafts.getByRole('button', { name: 'Send now' }).click();
  await shown('I went on.').waitFor();
});
