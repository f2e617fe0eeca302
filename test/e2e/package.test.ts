import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { buildRelease } from '../../scripts/release/build.ts';
import { startApplication } from '../support/application.ts';
import { callHost } from '../support/host-calls.ts';
import { installPackage, NEEDS_DPKG } from '../support/installation.ts';
import { walkNewUsersRoad } from '../support/road.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';

test('the installed application', NEEDS_DPKG, async (t) => {
  using folder = createTemporaryFolder();
  const root = join(folder.path, 'a system');
  const { packagePath } = await buildRelease({ version: '1.0.0-beta.1', folder: folder.path });
  await using installed = await installPackage(packagePath, root);
  const options = { command: installed.command, env: { ORVEL_WINDOW_DIR: undefined } };

  await t.test("passes the new user's road from a folder that it cannot write to", () => walkNewUsersRoad(options));

  await t.test('says so when a part of it is missing, and has no updates without a feed', async () => {
    await installed.unlock();
    rmSync(join(root, 'opt/orvel-rure/1.0.0-beta.1/resources/bundled-kestcore'), { recursive: true });
    await using app = await startApplication({ ...options, env: { ...options.env, PATH: '/usr/bin:/bin' } });
    await app.page.getByText('Orvel Rure installation is incomplete').waitFor();
    assert.deepEqual(await callHost(app.page, 'update.check', {}), {
      success: false,
      msg: 'An update channel has not been configured for Orvel Rure.',
    });
  });
});
