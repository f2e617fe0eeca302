/*
 * These end-to-end tests run the application as a web server, once without a desktop and once
 * switched on from its window, and drive it over HTTP, in a browser and by signals to its
 * processes. State passes between steps through a temporary data folder and one port: what is set
 * in the folder before a start decides who can sign in afterwards. Progress is read from the
 * host's output, so several waits depend on its exact wording. Hosts, browsers and folders are
 * bound with `using`, which disposes of them in reverse order even when an assertion throws.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { DEFAULT_WEBUI_PORT } from '../../src/common/backend-protocol.ts';
import { startApplication, startHost } from '../support/application.ts';
import { listFilesHolding } from '../support/files-holding.ts';
import { postLogin, signIn, TEST_PASSWORD } from '../support/front-server.ts';
import { startServer } from '../support/site.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';
import {
  findFreePort,
  LAN_HOST,
  NO_DESKTOP,
  resetPassword,
  startVisitorBrowser,
  submitLogin,
} from '../support/webui.ts';

/** The page asks for the standard port, which another run or the developer's own application may hold. */
async function movePort(page: Page, port: number): Promise<void> {
  const redirect = (ports: { from: number; to: number }) => {
    const { hostAPI } = globalThis;
    if (!hostAPI) throw new Error('The page has no host');
    // Taken before the replacement below, which would otherwise call itself without end.
    const { emit } = hostAPI;
    hostAPI.emit = (name, request) => {
      // `Object()` turns null or undefined into an empty object, so a request without data passes
      // through unchanged. A real object comes back as itself, so changing `data.port` alters the
      // request that is sent on.
      const { data } = Object(request);
      if (data?.port === ports.from) data.port = ports.to;
      return emit(name, request);
    };
  };
  const ports = { from: DEFAULT_WEBUI_PORT, to: port };
  // The init script covers later loads, such as a reload, and the `evaluate` below covers the page
  // already open. Both run the function inside the page, where it can't see this scope, so the
  // ports go in as an argument.
  await page.addInitScript(redirect, ports);
  await page.evaluate(redirect, ports);
}

test('a server without a display lets in the latest password, which is written nowhere', async () => {
  using folder = createTemporaryFolder();
  const port = await findFreePort();
  writeFileSync(join(folder.path, 'webui.config.json'), JSON.stringify({ port, adminUsername: 'ada' }));
  // Array elements are awaited in order, so the second reset is the later one and must win. Both
  // come before the host starts, as a reset is refused while it runs.
  const [old, password] = [await resetPassword(folder.path), await resetPassword(folder.path)];

  // Outside a test run, so that it takes the lock.
  const options = { userDataDir: folder.path, env: { ...NO_DESKTOP, KESTUI_E2E_TEST: '0', PORT: undefined } };
  await using host = startHost({ ...options, args: ['--webui'] });
  // No flag or PORT variable names the port, so seeing it here shows that the config file was
  // read.
  await waitFor('the server', () => host.getOutput().includes(`Headless server started (port=${port},`), 60_000);
  const url = `http://127.0.0.1:${port}`;
  assert.equal((await postLogin(url, { username: 'ada', password: old })).status, 401);
  const browser = await signIn(url, { username: 'ada', password });

  for (const [flags, advice] of [
    [['--resetpass'], /^Orvel Rure is running\. Stop it first/m],
    [['--webui'], /Another instance is already running/],
    [[], /already running on this computer as a server, without a window/],
  ] as const) {
    // The same data folder makes each of these meet the first host's lock.
    const second = startHost({ ...options, args: [...flags] });
    assert.equal(await second.exited, 1);
    assert.match(second.getOutput(), advice);
  }

  process.kill(Number(host.getPids().backend), 'SIGKILL');
  // Waiting for the 502 first matters: without it, the next check could be answered by the old
  // backend before it dies. The same signed-in client then has to work again with no new login.
  await waitFor('the backend to go', async () => (await browser.request('/api/auth/user')).status === 502);
  await waitFor('the session to work again', async () => (await browser.request('/api/auth/user')).ok);
  await host.stop();
  assert.equal(await host.exited, 0);
  // Searched after the host has ended, so that files written during shutdown count too.
  assert.deepEqual(listFilesHolding(folder.path, password), []);
});

test('a server whose backend keeps crashing ends as failed; its pages say so, and go on with the next server', async () => {
  using folder = createTemporaryFolder();
  const port = await findFreePort();
  const password = await resetPassword(folder.path);
  const start = () =>
    startHost({ userDataDir: folder.path, args: ['--webui', '--port', String(port)], env: NO_DESKTOP });
  const waitForServer = (host: ReturnType<typeof startHost>) =>
    waitFor('the server', () => host.getOutput().includes('Headless server started'), 60_000);
  await using host = start();
  await waitForServer(host);
  await using visitor = await startVisitorBrowser();
  const page = await visitor.open(`http://127.0.0.1:${port}`);
  await submitLogin(page, password);
  const sider = page.getByRole('button', { name: 'New Chat', exact: true });
  await sider.waitFor();

  // Splitting gives one piece more than there are marks: after the first ready signal the length
  // is 2, which passes `> 1`, and the fourth kill waits for a length of 5.
  const readyMarks = () => host.getOutput().split('ready signal received').length;
  for (let crash = 1; crash <= 4; crash += 1) {
    await waitFor('the backend', () => readyMarks() > crash);
    // The process id is read anew in each round, because every restart gives the backend another
    // one.
    process.kill(Number(host.getPids().backend), 'SIGKILL');
  }
  assert.equal(await host.exited, 1);
  const message = page.getByText("Orvel Rure can't be reached.");
  await message.waitFor();
  // The message must appear in the page already open, and again after a load made while no server
  // runs.
  await page.reload();
  await message.waitFor();
  // Same folder and port as before, so the open page can find this server. It has to recover with
  // no reload or login from the test.
  await using next = start();
  await waitForServer(next);
  await sider.waitFor();
});

test('a server whose port is taken ends, and says why', async () => {
  // Holds the port for the whole test, so the host can't bind it.
  using other = await startServer();
  await using host = startHost({ args: ['--webui', `--port=${other.port}`], env: NO_DESKTOP });
  assert.equal(await host.exited, 1);
  assert.match(host.getOutput(), /Failed to start server on port \d+:.*EADDRINUSE/);
});

test('the desktop switches its server on, shows the first password, lets a phone in by QR, and shuts all out', async () => {
  // Occupies the port so that the first start fails; stopping it later lets the second one
  // succeed.
  using other = await startServer();
  const { port } = other;
  const url = `http://127.0.0.1:${port}`;
  await using app = await startApplication();
  await using visitor = await startVisitorBrowser();
  const { page } = app;
  const serverSwitch = page.getByRole('switch', { name: 'Enable WebUI' });
  const passwordChip = page.getByTestId('webui-password');
  const dialog = page.getByRole('dialog');
  // The gateway would refuse it, at each load.
  assert.equal(await page.locator('link[rel=manifest]').count(), 0);
  await movePort(page, port);
  await page.setViewportSize({ width: 1200, height: 900 });
  await page.getByRole('button', { name: 'Remote · Enable WebUI' }).click();

  // A start that fails must not use up the one showing of the first password.
  await serverSwitch.click();
  await page.getByText('Operation failed').waitFor();
  assert.equal(await serverSwitch.isChecked(), false);
  other.stop();
  await serverSwitch.click();
  await page.getByText('WebUI started successfully').waitFor();
  const firstPassword = await passwordChip.innerText();
  await signIn(url, { password: firstPassword });

  await page.getByRole('button', { name: /^Forgot password/ }).click();
  // The refused password leaves the dialog open, so the second round fills in the same fields.
  for (const [password, answer] of [
    ['password1', 'Password is too common'],
    [TEST_PASSWORD, 'Password changed successfully'],
  ] as const) {
    await dialog.getByLabel('New Password', { exact: true }).fill(password);
    await dialog.getByLabel('Confirm Password').fill(password);
    await page.keyboard.press('Enter');
    await page.getByText(answer).waitFor();
  }
  await dialog.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Edit username' }).click();
  // The spaces must be dropped: the sign-in near the end uses plain `ada`.
  await dialog.getByRole('textbox').fill(' ada ');
  await page.keyboard.press('Enter');
  await page.getByText('Username updated successfully').waitFor();
  await page.reload();
  await page.getByText('✓ Running').waitFor();
  // After a reload the chip shows only a mask.
  assert.equal(await passwordChip.innerText(), '******');

  // Listening starts before the click, since a quick response could otherwise be missed. The same
  // goes for `renewed`, which is set up before the phone opens the link.
  const issued = page.waitForResponse('**/generate-qr-token');
  await page.getByRole('switch', { name: 'Allow Remote Access' }).click();
  const link = `http://${LAN_HOST}:${port}/qr-login?token=${(await (await issued).json()).data.token}`;
  const renewed = page.waitForResponse('**/generate-qr-token');
  const phone = await visitor.open(link);
  await phone.getByTestId('guid-input').waitFor();
  // For the next phone, since the code on the screen lets nobody in again.
  await renewed;
  assert.doesNotMatch(phone.url(), /token/);
  // A second visit with the same link is turned away, as the token works once.
  await (await visitor.open(link)).getByText('Scan a new one').waitFor();

  using events = await (await signIn(url, { username: 'ada' })).openSocket();
  await serverSwitch.click();
  await waitFor('the socket to close', () => events.socket.readyState === events.socket.CLOSED);
  // `fetch` rejects only when no HTTP answer arrives; an error status would still resolve. This
  // therefore shows that nothing listens on the port any more.
  await assert.rejects(fetch(url));
  assert.ok(!app.getOutput().includes(firstPassword) && !app.getOutput().includes(TEST_PASSWORD));
});
