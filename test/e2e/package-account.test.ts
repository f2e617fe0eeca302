import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { buildRelease } from '../../scripts/release/build.ts';
import { setUpAccountEdition, signIn } from '../support/account-edition.ts';
import { startAccountService } from '../support/account-service.ts';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { assertCanvasIsServed, installPackage, NEEDS_DPKG } from '../support/installation.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { NEEDS_TLS, putBehindTls } from '../support/tls-front.ts';

test('no account edition is built that could not work', async () => {
  using folder = createTemporaryFolder();
  for (const [ORVEL_ACCOUNT_URL, reason] of [
    [undefined, /HTTPS origin/],
    ['http://127.0.0.1:1', /HTTPS origin/],
    ['https://accounts.invalid', /bundle:codex/],
  ] as const) {
    const env = { ORVEL_COMMERCIAL_ENABLED: '1', ORVEL_ACCOUNT_URL };
    await assert.rejects(buildRelease({ version: '1.0.0', folder: folder.path, env, codexRoot: folder.path }), reason);
  }
});

test('the installed account edition signs in and answers with its own Codex, told nothing by variables', {
  skip: NEEDS_DPKG.skip || NEEDS_TLS.skip,
}, async () => {
  using folder = createTemporaryFolder();
  using service = await startAccountService();
  using front = await putBehindTls(service.origin, folder.path);
  const env = setUpAccountEdition(folder.path, front.origin);
  const { packagePath } = await buildRelease({ version: '1.0.0', folder: folder.path, env, codexRoot: folder.path });
  await using installed = await installPackage(packagePath, join(folder.path, 'a system'));
  await using app = await startApplication({
    command: installed.command,
    env: { ORVEL_WINDOW_DIR: undefined, NODE_EXTRA_CA_CERTS: front.certificate },
  });
  const { page } = app;

  service.add('ada');
  await signIn(page, 'ada');
  await page.getByTestId('runtime-model-trigger').filter({ hasText: 'Orvel' }).waitFor();
  await page.getByTestId('guid-input').fill('model');
  await page.keyboard.press('Enter');
  await driveChatPage(app)
    .messages.getByText(/^Answer of/)
    .waitFor();
  await assertCanvasIsServed(page);
});
