import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setUpAccountEdition, signIn } from '../support/account-edition.ts';
import { startAccountService } from '../support/account-service.ts';
import { startApplication } from '../support/application.ts';
import { chooseMediaAssistant } from '../support/media-page.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';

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
  await page
    .locator('[data-testid="media-job"][data-status="completed"]', { hasText: 'Estimated 4 credits' })
    .waitFor();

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
