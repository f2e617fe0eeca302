import assert from 'node:assert/strict';
import { existsSync, globSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { creditsOf, setUpAccountEdition, signIn } from '../support/account-edition.ts';
import { CREDIT_CODE, PASSWORD, PLAN_CODE, startAccountService } from '../support/account-service.ts';
import { startApplication, type TestApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { callHost } from '../support/host-calls.ts';
import { createPng } from '../support/media-service.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';
import { findFreePort, startVisitorBrowser, submitLogin } from '../support/webui.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const waitForCredits = (page: Page, text: RegExp) => creditsOf(page).filter({ hasText: text }).waitFor();
const runningJobOf = (page: Page) => page.locator('[data-media-job-status="running"]');

async function beginChat(page: Page, text: string): Promise<void> {
  await page.getByTestId('guid-input').fill(text);
  await page.getByTestId('runtime-model-trigger').filter({ hasText: 'Orvel' }).waitFor();
  await page.keyboard.press('Enter');
  await page.waitForURL(/conversation/);
}

async function signOut({ page, visit }: TestApplication): Promise<void> {
  await visit('/settings/account');
  await button(page, 'Sign out').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click();
  await page.locator('[name=username]').waitFor();
}

async function redeem(page: Page, code: string): Promise<void> {
  await page.getByRole('dialog').getByLabel('Redemption code').fill(code);
  await page.keyboard.press('Enter');
}

test('an account works on its credits', async (t) => {
  using service = await startAccountService();
  using folder = createTemporaryFolder();
  await using app = await startApplication({ env: setUpAccountEdition(folder.path, service.origin) });
  const { page } = app;
  const chat = driveChatPage(app);
  const errorCard = (title: string) => page.getByTestId('managed-model-error').filter({ hasText: title });

  await t.test('it is registered and signed in, and a message costs credits', async () => {
    await page.getByRole('button', { name: /create/i }).click();
    await page.locator('[name=confirmPassword]').fill(PASSWORD);
    await submitLogin(page, PASSWORD, 'ada');
    await page.locator('[name=confirmPassword]').waitFor({ state: 'detached' });
    await submitLogin(page, 'wrong', 'ada');
    await page.getByText('Invalid username or password').waitFor();
    await signIn(page, 'ada');
    await waitForCredits(page, /^10credits/);

    await page.getByTestId('runtime-model-trigger').click();
    await page.getByTestId('guid-model-selector').click();
    assert.equal(await page.getByText('Add Model').count(), 0);
    await page.getByRole('menuitemradio', { name: 'Orvel Deep' }).click();
    await beginChat(page, 'model');
    await chat.messages.getByText('Answer of large.').waitFor();
    await waitForCredits(page, /^9credits/);
    await chat.waitUntilIdle();
    assert.equal(service.budgets.size, 0);
    await chat.composer.getByRole('button', { name: /Orvel Deep/ }).waitFor();
  });

  await t.test('a window can neither open nor read a session', async () => {
    const paths = ['/api/auth/user', '/api/%61uth/internal/external-sessions', '/api/ws-token'];
    const statuses = await page.evaluate((all) => Promise.all(all.map(async (p) => (await fetch(p)).status)), paths);
    assert.deepEqual(statuses, [403, 403, 403]);
  });

  await t.test('it runs out, reads why, redeems a code and goes on', async () => {
    await chat.send('model 10');
    await errorCard('Not enough credits for this request').waitFor();
    await chat.waitUntilIdle();
    await chat.input.fill('model');
    await chat.input.press('Enter');
    await page.getByText('This call needs about 1 credits; 0 are available.').waitFor();
    assert.equal(await errorCard('Request failed').count(), 0);

    await errorCard('Not enough credits').getByRole('link').click();
    await redeem(page, 'x'.repeat(32));
    await page.getByText('Could not redeem').waitFor();
    await redeem(page, CREDIT_CODE);
    await waitForCredits(page, /^100credits/);
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    await page.getByRole('tab', { name: 'Usage' }).click();
    await page.getByText('Task reference').nth(9).waitFor();
    await page.goBack();
    await chat.send('model');
    await waitForCredits(page, /^99credits/);
    await chat.waitUntilIdle();
  });

  await t.test('a spent budget pauses the turn, and it is resumed', async () => {
    service.state.budget = { reserved_quota: 1_250, model_calls: 5 };
    await chat.send('tool ; model 3');
    await errorCard('Task budget cannot cover the next step').waitFor();
    for (const line of ['1 operations, 0 media jobs', 'Model calls: 2 used, 3 remaining', '2.50 credits reserved']) {
      await page.getByText(line).waitFor();
    }
    const banner = page.getByRole('region', { name: 'Task progress and results' });
    await banner.getByText('Task budget cannot cover the next step').waitFor();
    await button(page, 'Continue').click();
    await chat.messages.getByText('You said: Continue.').waitFor();
    await chat.waitUntilIdle();
    await page.reload();
    await chat.messages.getByText('You said: Continue.').waitFor();
    assert.equal(await page.getByText('Task paused').count(), 0);
  });

  await t.test('a picture is charged only after its quote is confirmed, and shows in its card', async () => {
    await chat.send('paint a heron');
    await page.getByTestId('message-permission-option-reject').click();
    await chat.messages.getByText('The picture is declined.').waitFor();
    await chat.waitUntilIdle();
    assert.equal(service.accounts.get('ada')?.quota, 97 * 500);

    await chat.send('paint a heron');
    await page.getByTestId('message-permission-card').getByText('Orvel Painter').waitFor();
    const painting = Promise.withResolvers<void>();
    service.state.painting = painting.promise;
    await page.getByTestId('message-permission-option-allow').click();
    await runningJobOf(page).getByText('Orvel Painter').waitFor();
    painting.resolve();
    await chat.messages.getByText('The picture is completed.').waitFor();
    await page.locator('[data-media-job-id]').waitFor({ state: 'detached' });
    const widths = () =>
      chat.messages.locator('img').evaluateAll((all) => all.map((img) => Reflect.get(img, 'naturalWidth')));
    await waitFor('the one picture', async () => (await widths()).filter((width) => width === 640).length === 1);
    await waitForCredits(page, /^93credits/);
    await chat.waitUntilIdle();
  });

  await t.test('a sign-out ends the turn, and the next account finds nothing of the first', async () => {
    await chat.send('pid ; wait');
    const pid = Number(
      /\d+/.exec(
        await chat.messages
          .getByText(/^\D*\d{3,}\D*$/)
          .last()
          .innerText(),
      ),
    );
    await chat.input.fill('a queued secret');
    await chat.input.press('ControlOrMeta+Enter');
    await page.getByRole('region', { name: 'Draft box' }).getByText('a queued secret').waitFor();
    await chat.input.fill('a drafted secret');
    await page.evaluate(() => localStorage.setItem('recent-folders', 'a stored secret'));
    assert.equal(service.budgets.size, 1);
    await signOut(app);
    assert.deepEqual([service.budgets.size, service.accessTokens.size], [0, 0]);
    assert.throws(() => process.kill(pid, 0), /ESRCH/);

    service.add('bob');
    await signIn(page, 'bob');
    await waitForCredits(page, /^10credits/);
    assert.deepEqual(await callHost(page, 'media.jobs'), { ok: true, data: [] });
    const held = await page.evaluate(async () => [
      JSON.stringify([localStorage, sessionStorage]),
      await (await fetch('/api/conversations')).text(),
    ]);
    assert.doesNotMatch(held.join(), /secret|"name":"model"/);
    assert.equal(await page.locator('main textarea').first().inputValue(), '');

    await signOut(app);
    await signIn(page, 'ada');
    await page.getByText('model', { exact: true }).first().click();
    // The last message: only those near the view exist.
    await chat.messages.getByText('pid ; wait').waitFor();
    await chat.send('model');
    await waitForCredits(page, /^92credits/);
  });
});

test('an account is warned when its conversations may be looping', async () => {
  using service = await startAccountService();
  using folder = createTemporaryFolder();
  service.add('ada');
  await using app = await startApplication({ env: setUpAccountEdition(folder.path, service.origin) });
  const { page } = app;
  const chat = driveChatPage(app);
  async function openChat(): Promise<string> {
    await app.visit('/guid');
    await beginChat(page, 'say Ready.');
    await chat.messages.getByText('Ready.', { exact: true }).waitFor();
    await chat.waitUntilIdle();
    return page.url().split('/').at(-1) ?? '';
  }
  await signIn(page, 'ada');
  const [to, from] = [await openChat(), await openChat()];

  const body = JSON.stringify({ content: `tell ${to} 11`, sessions: [{ id: to }] });
  const request = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body };
  await page.evaluate(async ([path, init]) => void (await fetch(path, init)), [
    `/api/conversations/${from}/messages`,
    request,
  ] as const);
  await button(page, 'Stop both conversations').waitFor();
});

test('a sign-in outlasts a restart and a service that is away, and what is being written outlasts its end', async () => {
  using service = await startAccountService();
  using folder = createTemporaryFolder();
  const account = service.add('ada');
  const opened = join(folder.path, 'opened');
  writeFileSync(
    join(folder.path, 'xdg-open'),
    `#!/bin/sh\necho "$1" > '${opened}.part'; mv '${opened}.part' '${opened}'\n`,
    { mode: 0o755 },
  );
  const env = { ...setUpAccountEdition(folder.path, service.origin), PATH: folder.path + delimiter + process.env.PATH };
  const userDataDir = join(folder.path, 'data');
  {
    await using app = await startApplication({ env, userDataDir });
    await app.page.locator('[name=username]').waitFor();
    await callHost(app.page, 'rezu-account.open', { page: 'login' });
    await waitFor("the service's page", () => existsSync(opened));
    const callback = service.signInOnPage(readFileSync(opened, 'utf8').trim(), account);
    assert.equal((await fetch(`${callback}0`)).status, 400);
    assert.match(await (await fetch(callback)).text(), /You are signed in/);
    await beginChat(app.page, 'wait');
    await waitFor('the budget', () => service.budgets.size === 1);
  }
  assert.equal(service.budgets.size, 0);
  for (const path of globSync(`${userDataDir}/**`).filter((each) =>
    statSync(each, { throwIfNoEntry: false })?.isFile(),
  )) {
    const bytes = readFileSync(path);
    for (const token of [...service.accessTokens.keys(), ...service.refreshTokens.keys()])
      assert.ok(!bytes.includes(token), path);
  }

  service.state.isDown = true;
  await using app = await startApplication({ env, userDataDir });
  const { page } = app;
  await page.getByText('Cannot connect to the account service').waitFor();
  // The home page closes, as it comes, what is open in the title bar.
  await page.getByTestId('guid-input').waitFor();
  await creditsOf(page).click();
  service.accessTokens.clear();
  await button(page, 'Could not load. Please refresh.').waitFor();
  service.state.isDown = false;
  await button(page, 'Could not load. Please refresh.').click();
  await waitForCredits(page, /^10credits/);
  assert.equal(service.state.renewalCount, 1);

  await button(page, 'Redeem').click();
  await redeem(page, PLAN_CODE);
  await waitForCredits(page, /^1,000·10credits/);
  await page.waitForURL(/section=credits/);
  await app.visit('/settings/account');
  await page.getByText(`@ada · ID ${account.id} · Starter`).waitFor();
  await page.getByLabel('Signature').fill('Counts things');
  await button(page, 'Save changes').click();
  await waitFor('the profile', () => account.profile.signature === 'Counts things');
  rmSync(opened);
  await button(page, 'Change').click();
  await waitFor('the page for a new password', () => existsSync(opened));
  assert.match(readFileSync(opened, 'utf8'), /reset/);

  await app.visit('/assistants');
  await button(page, 'Create Assistant').click();
  await page.getByRole('menuitem', { name: 'Create manually' }).click();
  await page.getByText('Codex').first().waitFor();
  assert.equal(await page.getByText('Unsaved Changes').count(), 0);

  await app.visit('/guid');
  await page.getByTestId('guid-input').fill('Half a thought');
  service.accessTokens.clear();
  service.refreshTokens.clear();
  await app.visit('/settings/account');
  await page.getByText('Your session has expired').waitFor();
  await signIn(page, 'ada');
  await page.getByLabel('Signature').waitFor();
  await app.visit('/guid');
  assert.equal(await page.getByTestId('guid-input').inputValue(), 'Half a thought');
});

test('a paired browser works as the account until the desktop signs out', async () => {
  using service = await startAccountService();
  using folder = createTemporaryFolder();
  service.add('ada');
  await using app = await startApplication({ env: setUpAccountEdition(folder.path, service.origin) });
  await using browser = await startVisitorBrowser();
  await signIn(app.page, 'ada');
  const port = await findFreePort();
  await callHost(app.page, 'webui.start', { port });
  const { token: first } = Object(await callHost(app.page, 'webui.create-pairing'));
  const page = await browser.open(`http://127.0.0.1:${port}/#/login?pair=${first}`);
  await button(page, 'Connect').click();
  await waitForCredits(page, /^10credits/);

  // The restart ends all sessions, of which the page hears nothing but a refused socket.
  await callHost(app.page, 'webui.stop');
  await callHost(app.page, 'webui.start', { port });
  await app.visit('/settings/webui');
  await app.page.getByRole('button', { name: /connection code/i }).click();
  const code = await app.page.getByRole('textbox', { name: /code/i }).inputValue();
  await page.getByText('Your session has expired').waitFor();
  await page.getByLabel(/code/i).fill(` ${code} `);
  await button(page, 'Connect').click();
  await waitForCredits(page, /^10credits/);
  await beginChat(page, 'model');
  await page.getByText('Answer of small.').waitFor();
  await waitForCredits(page, /^9credits/);

  const painting = Promise.withResolvers<void>();
  service.state.painting = painting.promise;
  const chat = driveChatPage({ ...app, page });
  await chat.waitUntilIdle();
  await chat.send('paint a heron');
  await page.getByTestId('message-permission-option-allow').click();
  await runningJobOf(page).waitFor();
  painting.resolve();
  await chat.messages.getByText('The picture is completed.').waitFor();

  const post = (path: string, body: object) =>
    page.evaluate(
      async ([to, text]) => {
        const response = await fetch(to ?? '', { method: 'POST', body: text });
        return `${response.status} ${await response.text()}`;
      },
      [path, JSON.stringify(body)],
    );
  assert.match(await post('/api/remote/pair', { code }), /^401/);
  assert.match(await post('/api/%77ebui/reset-password', {}), /^403/);
  const outside = join(folder.path, 'private.png');
  writeFileSync(outside, createPng(4, 4));
  const data = { profileId: 'painter', prompt: 'A heron' };
  assert.match(await post('/api/remote/bridge', { name: 'media.quote', data }), /"credits":4/);
  const withFile = { name: 'media.generate', data: { ...data, files: [outside] } };
  assert.match(await post('/api/remote/bridge', withFile), /must be a file of the asset library/);

  const socket = await page.evaluateHandle(async () => {
    const made = new WebSocket(`ws://${location.host}/ws`);
    await new Promise((resolve) => made.addEventListener('open', resolve));
    return made;
  });
  await signOut(app);
  await page.waitForFunction((each) => each.readyState === WebSocket.CLOSED, socket);
  await waitFor('the server to stop', () =>
    fetch(`http://127.0.0.1:${port}`).then(
      () => false,
      () => true,
    ),
  );
});
