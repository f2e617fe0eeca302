import assert from 'node:assert/strict';
import { chmodSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { buildRelease } from '../../scripts/release/build.ts';
import { DATABASE_FILE } from '../../src/kestcore/base/database/open.ts';
import { digestFile } from '../../src/main/services/updates/download.ts';
import { NEEDS_DISPLAY } from '../support/display.ts';
import { callHost } from '../support/host-calls.ts';
import { installPackage, NEEDS_DPKG } from '../support/installation.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import { MANIFEST_NAME, startUpdateFeed } from '../support/update-feed.ts';
import { callBackend, startUpdatingApplication } from '../support/updating-application.ts';
import { waitFor } from '../support/wait-for.ts';

/** The password prompt: it notes what it finds, refuses the first time, and installs the second. */
const PKEXEC = `#!/bin/sh
running=$(ps -A -ww -o command= | grep -c "^$DPKG_ROOT/opt/.*/bin/[n]ode")
echo "$1 $2 running=$running $(sha512sum < "$3" | cut -d ' ' -f 1)" >> "$HOME/prompts"
[ "$(wc -l < "$HOME/prompts")" -gt 1 ] || { echo 'Request dismissed'; exit 126; }
chmod -R u+w "$DPKG_ROOT/opt"
exec "$1" --log "$HOME/dpkg.log" "$2" "$3"
`;

const findCard = (page: Page) => page.getByRole('region', { name: 'Update Ready' });

test('an installed version finds the next one and restarts into it', {
  skip: NEEDS_DPKG.skip || NEEDS_DISPLAY.skip,
}, async () => {
  using folder = createTemporaryFolder();
  using feed = await startUpdateFeed();
  const home = join(folder.path, 'home');
  const root = join(home, 'a system');
  const build = (version: string) => buildRelease({ version, folder: join(folder.path, version), env: feed.env });
  const [first, second] = await Promise.all([build('1.0.0'), build('1.1.0')]);
  const installerName = basename(second.packagePath);
  feed.files[MANIFEST_NAME] = readFileSync(second.manifestPath);
  feed.files[installerName] = readFileSync(second.packagePath);
  writeFiles(home, { 'bin/pkexec': PKEXEC });
  chmodSync(join(home, 'bin/pkexec'), 0o755);
  // The application adds such folders to its PATH.
  writeFiles(home, { '.nvm/versions/node/v18.0.0/bin/codex': '' });

  await using installed = await installPackage(first.packagePath, root);
  // The feed's address is the one that the build put into the package.
  const env = { ...installed.env, PATH: `${home}/bin:${installed.env.PATH}`, ORVEL_REZU_UPDATE_TEST: '1' };
  await using app = await startUpdatingApplication(home, { command: installed.command, env });
  const statusFile = join(app.userDataDir, 'orvel-rure-update-status.json');

  let page = await app.nextWindow();
  await findCard(page).getByText('1.0.0 → 1.1.0').waitFor({ timeout: 60_000 });
  await callBackend(page, '/api/conversations', { type: 'kestrix', name: 'From before the update', extra: {} });
  await findCard(page).getByRole('button', { name: 'Later' }).click();
  await page.getByTitle('1.1.0', { exact: true }).click();
  assert.equal(feed.listRequests(installerName).length, 0);
  assert.equal(JSON.parse(readFileSync(statusFile, 'utf8')).version, '1.1.0');
  await findCard(page).getByRole('button', { name: 'Download Now' }).click();
  await findCard(page).getByRole('button', { name: 'Restart Now' }).click({ timeout: 60_000 });

  // The password was refused: the old version is back, says why, and still has the download.
  assert.equal(await app.exited, 0);
  page = await app.nextWindow();
  await findCard(page).getByText('Download complete').waitFor({ timeout: 60_000 });
  await findCard(page).getByText('Request dismissed').waitFor();
  assert.deepEqual(readdirSync(join(root, 'opt/orvel-rure')), ['1.0.0']);
  await findCard(page).getByRole('button', { name: 'Restart Now' }).click();

  page = await app.nextWindow();
  await page.locator('aside').getByText('From before the update').waitFor({ timeout: 60_000 });
  assert.equal(await page.evaluate('hostAPI.appVersion'), '1.1.0');
  // What the old version has added would look to the new one like a wish of the person.
  const variables = readFileSync(`/proc/${app.findBackend()?.parentPid}/environ`, 'utf8').split('\0');
  assert.deepEqual(
    variables.filter((variable) => variable.startsWith('PATH=')),
    [`PATH=${env.PATH}`],
  );
  assert.deepEqual(readdirSync(join(root, 'opt/orvel-rure')), ['1.1.0']);
  assert.equal(feed.listRequests(installerName).length, 1);
  const digest = Buffer.from(await digestFile(second.packagePath), 'base64').toString('hex');
  assert.equal(readFileSync(join(home, 'prompts'), 'utf8'), `dpkg -i running=0 ${digest}\n`.repeat(2));
  await waitFor(
    'the installer to be cleared away',
    () => readdirSync(join(app.userDataDir, 'pending-update')).length === 0,
  );
  assert.equal(existsSync(statusFile), false);
  assert.equal(await findCard(page).count(), 0);

  // Another version is installed by hand while this one runs. It goes on with its own files until it is restarted.
  await installed.install(first.packagePath);
  await page.reload();
  await page.locator('aside').getByText('From before the update').waitFor({ timeout: 60_000 });
  assert.deepEqual(readdirSync(join(root, 'opt/orvel-rure')), ['1.0.0', '1.1.0']);
  // The window may be gone before it has heard the answer.
  await callHost(page, 'restart-app').catch(() => {});
  page = await app.nextWindow();
  assert.equal(await page.evaluate('hostAPI.appVersion'), '1.0.0');
  await installed.install(first.packagePath);
  assert.deepEqual(readdirSync(join(root, 'opt/orvel-rure')), ['1.0.0']);

  // Nothing of it goes on when the package is removed, and what the person has stays.
  await installed.remove();
  await waitFor('it to quit', () => !app.findBackend());
  assert.equal(existsSync(join(root, 'opt/orvel-rure')), false);
  assert.ok(existsSync(join(app.userDataDir, 'kestui', DATABASE_FILE)));
});
