import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { creditsOf, setUpAccountEdition, signIn } from '../support/account-edition.ts';
import { startAccountService } from '../support/account-service.ts';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { callHost } from '../support/host-calls.ts';
import { chooseMediaAssistant } from '../support/media-page.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';
import { findFreePort, startVisitorBrowser } from '../support/webui.ts';

test('on the account the composer names the price, and orders nothing that the credits do not cover', async () => {
  using service = await startAccountService();
  using folder = createTemporaryFolder();
  const account = service.add('ada');
  await using app = await startApplication({ env: setUpAccountEdition(folder.path, service.origin) });
  const { page } = app;
  const prompt = page.getByTestId('media-prompt');
  await signIn(page, 'ada');
  await chooseMediaAssistant(page, 'video-studio');
  await page.getByRole('button', { name: /^Models are being prepared/ }).waitFor();

  await chooseMediaAssistant(page, 'image-studio');
  await page.getByTestId('media-options').waitFor();
  await prompt.fill('A heron');
  await page.getByText('Estimated 4 credits').waitFor();
  await prompt.press('Enter');
  const made = page.locator('[data-testid="media-job"][data-status="completed"]');
  await made.filter({ hasText: 'Used 4 credits' }).getByText('Purchased credits').waitFor();

  await chooseMediaAssistant(page, 'image-studio');
  await page.getByTestId('media-options').click();
  await page.getByRole('group', { name: 'Quantity' }).getByRole('button', { name: '2' }).click();
  await page.keyboard.press('Escape');
  await prompt.fill('Two more');
  await page.getByText('This call needs about 8 credits; 6 credits are available.').waitFor();
  await prompt.press('Enter');
  await page.getByText('Not enough credits for this request').waitFor();
  assert.equal(account.usage.length, 1);
  await page.getByText('Your creations will appear here').waitFor();
  assert.equal(await prompt.inputValue(), 'Two more');
});

test('an order of pictures whose answer is lost on the way to a paired browser is paid for once', async () => {
  using service = await startAccountService();
  using folder = createTemporaryFolder();
  const account = service.add('ada');
  await using app = await startApplication({ env: setUpAccountEdition(folder.path, service.origin) });
  await using browser = await startVisitorBrowser();
  await signIn(app.page, 'ada');
  const port = await findFreePort();
  await callHost(app.page, 'webui.start', { port });
  const { token } = Object(await callHost(app.page, 'webui.create-pairing'));
  const page = await browser.open(`http://127.0.0.1:${port}/#/login?pair=${token}`);
  await page.setViewportSize({ width: 1200, height: 1400 });
  await page.getByRole('button', { name: 'Connect' }).click();
  await creditsOf(page).waitFor();
  await chooseMediaAssistant(page, 'image-studio');
  await page.getByTestId('media-options').click();
  await page.getByRole('button', { name: '4:3' }).click();
  await page.getByRole('button', { name: '2 images' }).click();
  await page.keyboard.press('Escape');

  const LOST = ['media.generate', 'media.jobs'];
  await page.route('**/api/remote/bridge', async (route) => {
    if (!LOST.includes(route.request().postDataJSON().name)) return route.continue();
    await route.fetch();
    await route.abort();
  });
  const prompt = page.getByTestId('media-prompt');
  await prompt.fill('A heron');
  await prompt.press('Enter');
  await page.getByText('Connection failed').first().waitFor();
  await waitFor('both pictures', () => account.usage.length === 2);
  assert.equal(await prompt.inputValue(), 'A heron');

  await page.reload();
  await page.getByTestId('media-options').waitFor();
  await prompt.press('Enter');
  await page.getByText('Connection failed').nth(1).waitFor();
  await page.unroute('**/api/remote/bridge');
  const job = page.locator('[data-testid="media-job"][data-status="completed"]', { hasText: 'A heron' });
  await job.waitFor();
  await waitFor('the words to have gone', async () => (await prompt.inputValue()) === '');
  assert.equal(account.usage.length, 2);

  // A moment without a network does not push the pictures away.
  await page.route('**/api/remote/bridge', (route) => route.abort());
  await page.getByRole('button', { name: 'Retry' }).waitFor();
  assert.ok(((await job.boundingBox())?.y ?? -1) >= 0);

  // Once the answer is known, the next order is for one picture again.
  await page.unroute('**/api/remote/bridge');
  await page.reload();
  await waitFor('the usual number', async () => (await page.getByTestId('media-options').innerText()) === '4:3');
});

test('a picture that is painted while the application ends comes by itself, and is not paid for again', async () => {
  using service = await startAccountService();
  using folder = createTemporaryFolder();
  const account = service.add('ada');
  const painting = Promise.withResolvers<void>();
  service.state.painting = painting.promise;
  const options = { env: setUpAccountEdition(folder.path, service.origin), userDataDir: join(folder.path, 'data') };
  {
    await using app = await startApplication(options);
    await signIn(app.page, 'ada');
    await chooseMediaAssistant(app.page, 'image-studio');
    await app.page.getByTestId('media-options').waitFor();
    await app.page.getByTestId('media-prompt').fill('A heron');
    await app.page.keyboard.press('Enter');
    await waitFor('the order', () => service.state.paintingCount === 1);
  }
  painting.resolve();
  await waitFor('the picture', () => account.usage.length === 1);

  await using app = await startApplication(options);
  await app.page.getByText('A heron').first().click();
  await app.page.locator('[data-testid="media-job"][data-status="completed"]').waitFor();
  assert.equal(account.usage.length, 1);
});

test('what an agent has ordered when the application ends comes into its chat after a restart, and is paid once', async () => {
  using service = await startAccountService();
  using folder = createTemporaryFolder();
  const account = service.add('ada');
  service.state.models.push({ id: 'director', name: 'Orvel Director', kind: 'video' });
  const painting = Promise.withResolvers<void>();
  service.state.painting = painting.promise;
  const options = { env: setUpAccountEdition(folder.path, service.origin), userDataDir: join(folder.path, 'data') };
  let route: string;
  {
    await using app = await startApplication(options);
    const { page } = app;
    await signIn(page, 'ada');
    await page.getByTestId('guid-input').fill('paint a heron');
    await page.getByTestId('runtime-model-trigger').filter({ hasText: 'Orvel' }).waitFor();
    await page.keyboard.press('Enter');
    await page.getByTestId('message-permission-option-allow').click();
    await waitFor('the order', () => service.state.paintingCount === 1);
    route = app.currentRoute();
  }
  painting.resolve();
  {
    await using app = await startApplication(options);
    const chat = driveChatPage(app);
    await app.visit(route);
    await app.page.locator('[data-media-job-status="completed"] img').waitFor();
    await chat.send('film a heron');
    await app.page.getByTestId('message-permission-option-allow').click();
    await waitFor('the order', () => account.usage.length === 2);
  }
  service.state.filming = 'succeeded';

  await using app = await startApplication(options);
  const chat = driveChatPage(app);
  await app.visit(route);
  await chat.send('media status');
  await chat.messages.getByRole('button', { name: 'Download' }).waitFor();
  assert.equal(account.usage.length, 2);
});
