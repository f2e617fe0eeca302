// `npm run test:agents`: the account edition with the real Codex in its bundle.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fetchCodexAdapter } from '../../scripts/codex-bundle/adapter.ts';
import { creditsOf, setUpAccountEdition, signIn } from '../support/account-edition.ts';
import { startAccountService } from '../support/account-service.ts';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { startModelStub } from './model-stub.ts';

/**
 * The quote and the picture are both called under this namespace, which travels beside the tool's
 * name and not within it.
 */
const MEDIA_TOOLS = 'mcp__orvel_media';

test('the bundled Codex works on the credits of an account', async (t) => {
  using stub = await startModelStub();
  using service = await startAccountService();
  using folder = createTemporaryFolder();
  const account = service.add('ada');
  // The account service stands between Codex and the stub: it passes each body on to the stub and
  // hands back the stub's events.
  service.state.answerModel = async (body, response) => {
    // Only the last input item is searched, so a quote from further back in the history is not
    // used again. The item is turned into text once more, which can put backslashes before its
    // quotation marks, and `\W+` skips these along with the colon.
    const quote_id = /quote_id\W+([\w-]{36})/.exec(JSON.stringify(JSON.parse(body).input.at(-1)))?.[1];
    // The call is queued before the body is passed on, so that it answers this very request.
    if (quote_id) stub.reply({ namespace: MEDIA_TOOLS, name: 'orvel_media_generate', input: { quote_id } });
    // The answer is read to its end and sent on in one piece, so the stub's pauses between events
    // do not reach Codex.
    const answer = await fetch(`${stub.origin}/v1/responses`, { method: 'POST', body });
    return response.writeHead(200, { 'content-type': 'text/event-stream' }).end(await answer.text());
  };
  await using app = await startApplication({
    env: setUpAccountEdition(folder.path, service.origin, fetchCodexAdapter()),
  });
  const { page } = app;
  const chat = driveChatPage(app);
  const errorCard = (title: string) => page.getByTestId('managed-model-error').filter({ hasText: title });
  await signIn(page, 'ada');

  await t.test("a message is answered by the account's model, and costs a credit", async () => {
    // The model's name must be on the page before the message is sent, as it shows that the
    // account's models have arrived.
    await page.getByTestId('runtime-model-trigger').filter({ hasText: 'Orvel Quick' }).waitFor();
    await page.locator('main textarea').first().fill('My word is quince');
    await page.keyboard.press('Enter');
    await chat.messages.getByText('Hello from the stub.', { exact: true }).waitFor();
    // The pattern is anchored at the start, so that a balance of 19 does not pass for 9.
    await creditsOf(page)
      .filter({ hasText: /^9credits/ })
      .waitFor();
    await chat.waitUntilIdle();
    assert.equal(service.budgets.size, 0);
  });

  await t.test("it offers the account's models only, and goes on with the one that is chosen", async () => {
    await chat.composer.getByRole('button', { name: /Orvel Quick/ }).click();
    const choices = page.getByRole('menuitemradio');
    // `allInnerTexts` does not wait for anything, so the menu has to be open before it is read.
    await choices.first().waitFor();
    assert.deepEqual(await choices.allInnerTexts(), ['Orvel Quick', 'Orvel Deep']);
    await choices.last().click();
    // Waiting for the new name keeps the message from going out while the old model is still
    // chosen.
    await chat.composer.getByRole('button', { name: /Orvel Deep/ }).waitFor();
    stub.reply(['Deeply so.']);
    await chat.send('Think again');
    await chat.messages.getByText('Deeply so.').waitFor();
    await chat.waitUntilIdle();
    assert.equal(JSON.parse(stub.requests.at(-1) ?? '').model, 'large');
  });

  await t.test('its picture asks once, with the quote', async () => {
    // Only the quote is queued here. Its result comes back as the last input item of the next
    // request, where `answerModel` finds the id and queues the call that makes the picture.
    stub.reply({ namespace: MEDIA_TOOLS, name: 'orvel_media_quote', input: { prompt: 'A heron' } });
    await chat.send('Paint a heron');
    await page.getByTestId('message-permission-card').getByText('Orvel Painter').waitFor();
    await page.getByTestId('message-permission-option-allow').click();
    // An image has a natural width of 0 until it is loaded, so this waits for the picture itself
    // and not just for its element.
    await page.waitForFunction('[...document.images].some((image) => image.naturalWidth === 640)');
    await chat.waitUntilIdle();
    assert.partialDeepStrictEqual(account.usage, [{ title: 'painter' }]);
  });

  await t.test('a spent budget pauses it, and it goes on with what it knew', async () => {
    // The account holds 5,000 and a budget reserves 500, so it is the budget that gives out and
    // not the account. The last subtest turns the two numbers round.
    account.quota = 5_000;
    service.state.budget = { reserved_quota: 500, model_calls: 5 };
    // The command's result needs a second request. The text stays in the queue until that request
    // is let through after Continue.
    stub.reply({ name: 'exec_command', input: { cmd: 'true' } }, ['Through at last.']);
    await chat.send('Do two steps');
    await errorCard('Task budget cannot cover the next step').waitFor();
    await page.getByRole('button', { name: 'Continue', exact: true }).click();
    await chat.messages.getByText('Through at last.').waitFor();
    await chat.waitUntilIdle();
    assert.match(stub.requests.at(-1) ?? '', /My word is quince/);
  });

  await t.test('credits that run out in mid-turn are told as such', async () => {
    service.state.budget = { reserved_quota: 5_000, model_calls: 5 };
    account.quota = 500;
    stub.reply({ name: 'exec_command', input: { cmd: 'true' } });
    await chat.send('Do two more');
    await errorCard('Not enough credits').waitFor();
  });
});
