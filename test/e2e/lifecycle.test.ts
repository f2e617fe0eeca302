import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import type { Page } from 'playwright-core';
import { DATABASE_FILE } from '../../src/kestcore/database/open.ts';
import { startApplication, startHost, type TestApplication } from '../support/application.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const isBackendReachable = (page: Page) => page.evaluate(async () => (await fetch('/api/settings')).ok);
const getFailureReason = (page: Page) => page.evaluate(() => globalThis.__backendStartupBridge?.getState()?.reason);

function killBackend(app: TestApplication): number {
  const { backend } = app.getPids();
  assert.ok(backend);
  process.kill(backend, 'SIGKILL');
  return backend;
}

describe('the application', { concurrency: 2 }, () => {
  test('brings a killed backend back without a reload, three times in a minute and no more', async () => {
    await using app = await startApplication();
    const loadedAt = await app.page.evaluate(() => performance.timeOrigin);
    const countRestarts = () => app.getOutput().match(/\[kestcore\] (ready signal received|health ready)/g)?.length;
    for (const starts of [2, 3, 4]) {
      killBackend(app);
      await waitFor('the backend to be back', () => countRestarts() === starts);
      assert.ok(await isBackendReachable(app.page));
    }
    assert.equal(await app.page.evaluate(() => performance.timeOrigin), loadedAt);

    killBackend(app);
    await waitFor('the host to give up', () => app.getOutput().includes('restart limit exceeded'));
    assert.equal(app.getPids().backend, undefined);
  });

  test('leaves no process behind when its host is killed, and starts again', async () => {
    using folder = createTemporaryFolder();
    await using app = await startApplication({ userDataDir: folder.path });
    assert.ok(app.getPids().backend && app.getPids().browser);
    await app.stop('SIGKILL');

    await using next = await startApplication({ userDataDir: folder.path });
    assert.ok(await isBackendReachable(next.page));
  });

  for (const [how, end] of Object.entries({
    'on a signal': (app: TestApplication) => app.stop(),
    'when its window is closed': (app: TestApplication) => app.page.close(),
    'when its browser dies': (app: TestApplication) => process.kill(Number(app.getPids().browser), 'SIGKILL'),
  })) {
    test(`quits in order ${how}`, async () => {
      await using app = await startApplication();
      await end(app);
      assert.equal(await app.exited, 0);
      assert.equal(app.getPids().backend, undefined);
      assert.match(app.getOutput(), /before-quit[\s\S]*will-quit[\s\S]*quit \(exitCode=0\)/);
      assert.doesNotMatch(app.getOutput(), /Failed to|timed out|uncaughtException|unhandledRejection/);
    });
  }

  test('answers nobody but its own window and host', async () => {
    await using app = await startApplication();
    assert.equal((await fetch(`${app.backend.url}/api/settings`)).status, 401);

    // The same browser, with the window's cookie in it, on a page of another port.
    const foreign = await app.page.context().newPage();
    await foreign.goto(`${app.backend.url}/health`);
    const { origin } = new URL(app.page.url());
    const refusal = foreign.waitForResponse(`${origin}/api/settings`);
    const reach = await foreign.evaluate(async (origin) => {
      await fetch(`${origin}/api/settings`, { mode: 'no-cors', credentials: 'include' }).catch(() => {});
      const socket = new WebSocket(`${origin}/ws`);
      const opened = await new Promise((resolve) => {
        socket.onopen = () => resolve(true);
        socket.onerror = () => resolve(false);
      });
      return { opened, hasHostApi: 'hostAPI' in globalThis };
    }, origin);
    assert.deepEqual(reach, { opened: false, hasHostApi: false });
    assert.equal((await refusal).status(), 403);
  });

  test('rebuilds a damaged database when asked, and at no other time', async () => {
    using folder = createTemporaryFolder();
    const dataFolder = join(folder.path, 'kestui');
    mkdirSync(dataFolder);
    writeFileSync(join(dataFolder, DATABASE_FILE), 'not a database '.repeat(500));
    await using app = await startApplication({ userDataDir: folder.path });
    await waitFor(
      'the failure',
      async () => (await getFailureReason(app.page)) === 'backend_recoverable_database_corruption',
    );

    const reloaded = app.page.waitForEvent('load');
    await app.page.evaluate(() => void globalThis.hostAPI?.recoverCorruptedDatabase?.());
    await reloaded;
    assert.equal(await getFailureReason(app.page), undefined);
    assert.ok(await isBackendReachable(app.page));
    assert.ok(readdirSync(dataFolder).some((name) => name.includes('corrupt')));
    await assert.rejects(
      app.page.evaluate(() => globalThis.hostAPI?.recoverCorruptedDatabase?.()),
      /backend_corrupted_database_recovery_not_available/,
    );
  });

  test('prints its version without starting anything', async () => {
    await using host = startHost({ args: ['--version'] });
    assert.equal(await host.exited, 0);
    assert.match(host.getOutput(), /^\d+\.\d+\.\d+\n$/);
    assert.deepEqual(readdirSync(host.userDataDir), []);
  });
});
