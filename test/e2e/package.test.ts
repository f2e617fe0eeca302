import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { buildRelease } from '../../scripts/release/build.ts';
import type { McpConnectionTest, McpServer } from '../../src/common/records/mcp.ts';
import { startApplication } from '../support/application.ts';
import { callHost } from '../support/host-calls.ts';
import { assertCanvasIsServed, installPackage, NEEDS_DPKG } from '../support/installation.ts';
import { walkNewUsersRoad } from '../support/road.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const DOCUMENTS = join(import.meta.dirname, '../support/documents');

test('the installed application', NEEDS_DPKG, async (t) => {
  using folder = createTemporaryFolder();
  const root = join(folder.path, 'a system');
  const { packagePath } = await buildRelease({ version: '1.0.0-beta.1', folder: folder.path });
  await using installed = await installPackage(packagePath, root);
  const options = { command: installed.command, env: { ORVEL_WINDOW_DIR: undefined } };

  await t.test("passes the new user's road from a folder that it cannot write to", () => walkNewUsersRoad(options));

  await t.test('brings along what is only fetched at first use', async () => {
    const userDataDir = join(folder.path, 'data');
    {
      await using first = await startApplication({ ...options, userDataDir });
      await callHost(first.page, 'app.update-cdp-config', { enabled: true });
    }
    await using app = await startApplication({ ...options, userDataDir });
    const { call } = app.backend;
    const browserServer = await waitFor('the built-in server', async () =>
      (await call<McpServer[]>('GET', '/api/mcp/servers')).find(({ name }) => name === 'kestui-browser'),
    );
    const { tools, error } = await call<McpConnectionTest>('POST', '/api/mcp/test-connection', browserServer);
    assert.ok(
      tools?.some(({ name }) => name === 'take_snapshot'),
      error,
    );

    for (const [type, name] of Object.entries({ word: 'report.docx', ppt: 'deck.pptx', excel: 'sales.xlsx' })) {
      const document = { file_path: join(DOCUMENTS, name), workspace: DOCUMENTS };
      const { url } = await call<{ url: string }>('POST', `/api/${type}-preview/start`, document);
      assert.equal((await app.backend.request(url)).status, 200, type);
    }
    await assertCanvasIsServed(app.page);
  });

  await t.test('says so when a part of it is missing, and has no updates without a feed', async () => {
    await installed.unlock();
    rmSync(join(root, 'opt/orvel-rure/1.0.0-beta.1/resources/bundled-kestcore'), { recursive: true });
    await using app = await startApplication({ ...options, env: { ...options.env, PATH: '/usr/bin:/bin' } });
    await app.page.getByRole('dialog', { name: 'Orvel Rure installation is incomplete' }).waitFor();
    assert.deepEqual(await callHost(app.page, 'update.check', {}), {
      success: false,
      msg: 'An update channel has not been configured for Orvel Rure.',
    });
  });
});
