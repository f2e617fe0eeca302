import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startApplication } from '../support/application.ts';
import { PROTOCOLS } from '../support/chat-platforms/protocols.ts';
import { SECRET, startStandIn, WRONG_SECRET } from '../support/chat-platforms/stand-in.ts';
import { doubleClickFirst } from '../support/double-click.ts';
import { STUB_MODEL, startProviderStub } from '../support/provider-stub.ts';
import { waitFor } from '../support/wait-for.ts';

const telegram = await startStandIn('telegram', PROTOCOLS.telegram);
const slack = await startStandIn('slack', PROTOCOLS.slack);
const weixin = await startStandIn('weixin', PROTOCOLS.weixin);
const app = await startApplication({ env: { ...telegram.env, ...slack.env, ...weixin.env } });
// The application goes first, so that it does not lose the platforms it talks to while it is still
// running.
after(async () => {
  await app.stop();
  for (const standIn of [telegram, slack, weixin]) standIn[Symbol.dispose]();
});
const { page } = app;
await page.setViewportSize({ width: 1280, height: 900 });

async function openChannels(): Promise<void> {
  await app.visit('/settings/webui');
  await page.getByRole('tab', { name: 'Channels' }).click();
}

/**
 * Expects a card that is still collapsed: the click looks for a button whose aria-expanded is
 * false. The returned locators look the element up at each use, so they keep working after the
 * page is drawn again.
 */
async function openCard(name: string) {
  await openChannels();
  const card = page.getByRole('region', { name, exact: true });
  await card.getByRole('button', { expanded: false }).first().click();
  return { card, button: (label: string) => card.getByRole('button', { name: label, exact: true }) };
}

test('the owner connects a bot, approves a chat user who then gets answers, and revokes them', async () => {
  using stub = await startProviderStub();
  await app.backend.call('POST', '/api/providers', stub.provider);
  // The provider was added through the backend, so the window has to load again to know of it.
  await page.reload();
  const { card, button } = await openCard('Telegram');
  await card.getByRole('switch').click();
  await page.getByText('Please enter a bot token').waitFor();
  await card.getByLabel('Bot Token').fill(WRONG_SECRET);
  await button('Test').click();
  await page.getByText('Unauthorized').waitFor();
  const token = card.getByLabel('Bot Token');
  // The secret goes in without its first character, which is then typed at the front. The field
  // shows only dots, so this proves that an edit at the caret reaches the right place in the
  // hidden value: a character added at the end would make a wrong token, and the later test of it
  // would fail.
  await token.fill(SECRET.slice(1));
  await token.press('Home');
  await page.keyboard.type(SECRET.slice(0, 1));
  // What is typed outlives a look elsewhere.
  await page.getByRole('tab', { name: 'WebUI' }).click();
  await openChannels();
  assert.equal(await token.inputValue(), '•'.repeat(SECRET.length));
  await button('Test').click();
  await card.getByText('@helper_bot').waitFor();
  // Nothing was chosen, so the first model on offer answers.
  await button(STUB_MODEL).waitFor();

  // User 43 and the sender without a number are two people, so two requests have to be pending
  // before the double click.
  telegram.write({ user: 43, text: '/start' });
  await button('Approve').waitFor();
  telegram.write({ text: '/start' });
  await waitFor('both requests', async () => (await button('Approve').count()) === 2);
  // The pairing code is read from the last message that the bot sent, and the same code has to
  // stand on the card. If no code was sent, the wait is for "a code" instead.
  await card.getByText(/[A-Z2-9]{8}/.exec(telegram.sent.at(-1) ?? '')?.[0] ?? 'a code').waitFor();
  await doubleClickFirst(button('Approve'));
  await card.getByText('Authorized Users').waitFor();
  assert.ok(await token.isDisabled());
  telegram.write({ text: 'Hi' });
  await telegram.waitForText(/Hello from the stub/);

  // The other one was not let in by the same double click.
  await button('Reject').click();

  telegram.setDown(true);
  await card.getByText('Connection Status').waitFor();
  telegram.setDown(false);
  await button('Revoke access').click();
  await card.getByText('No pending pairing requests').waitFor();
});

// The bot token is the right one and only the app-level token is wrong, so the refusal comes from
// the second credential and the switch has to stay off.
test('a token that passes the test but cannot connect is reported', async () => {
  const { card, button } = await openCard('Slack');
  await card.getByLabel('Bot Token').fill(SECRET);
  await card.getByLabel('App-Level Token').fill('xapp-wrong');
  await button('Test').click();
  await page.getByText('The App-Level Token was refused').waitFor();
  assert.ok(!(await card.getByRole('switch').isChecked()));
});

test('WeChat is connected by its QR code, after a login whose codes expired', async () => {
  const { card, button } = await openCard('WeChat');
  // These texts are steps of the login and not chat messages: the card answers each with its own
  // state, from the expired code to the connection.
  weixin.write({ text: 'expired', group: 'silent' });
  await button('Scan to Login').click();
  await page.getByText('QR code expired').waitFor();
  weixin.write({ text: 'scaned', group: 'silent' });
  await button('Scan to Login').click();
  await card.getByText('Scanned, waiting').waitFor();
  weixin.write({ text: 'need_verifycode', group: 'silent' });
  const number = card.getByLabel('Enter the number that your phone shows');
  // 24 is refused and 42 accepted. The first goes in with Enter and the second with the button, so
  // both ways of sending the number are used.
  await number.fill('24');
  await number.press('Enter');
  await card.getByText('not the number on your phone').waitFor();
  await number.fill('42');
  await button('Confirm').click();
  await card.getByText('Scanned, waiting').waitFor();
  weixin.write({ text: 'confirmed', group: 'silent' });
  // Without exact, the text would also match inside "Disconnected", since a plain text search
  // ignores case.
  await card.getByText('Connected', { exact: true }).waitFor();
  await button('Disconnect').click();
  await button('Scan to Login').waitFor();
});

test("an extension's channel gets a form of its fields, and is enabled with their values", async () => {
  const extension_meta = {
    credentialFields: [{ key: 'token', label: 'Token', type: 'password', required: true }],
    configFields: [
      { key: 'port', label: 'Port', type: 'number', default: 80 },
      { key: 'publicBaseUrl', label: 'Public address' },
    ],
  };
  const data = [{ plugin_id: 'bot-1', type: 'ext-wecom-bot', name: 'Office bot', enabled: false, extension_meta }];
  // This pattern does not match the longer enable path, which therefore has its own route. Both
  // routes stay on the shared page, so a test placed after this one would get the same answers.
  await page.route('**/api/channel/plugins', (route) => route.fulfill({ json: { data } }));
  await page.route('**/api/channel/plugins/enable', (route) => route.fulfill({ json: { data: null } }));
  await page.reload();
  await openChannels();
  const card = page.getByRole('region', { name: 'Office bot' });
  await card.getByRole('switch').click();
  await page.getByText('Please fill required field: Token').waitFor();
  await card.getByLabel('Token *').fill('t');
  // The two slashes at the end are there on purpose: the webhook address on the card joins its
  // path with a single slash, while the saved value keeps both as typed.
  await card.getByLabel('Public address').fill('https://bot.example//');
  await card.getByText('https://bot.example/ext-wecom-bot/webhook').waitFor();

  // The wait begins before the click, as a request that leaves earlier would be missed.
  const [request] = await Promise.all([page.waitForRequest('**/enable'), card.getByRole('switch').click()]);
  // Nobody filled in the port, so 80 has to come from the field's default, and as a number.
  const config = { token: 't', port: 80, publicBaseUrl: 'https://bot.example//' };
  assert.deepEqual(request.postDataJSON(), { plugin_id: 'bot-1', config });
});
