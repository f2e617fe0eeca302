import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { ensureBrowser } from '../../scripts/setup/browser.ts';
import { startHost } from './application.ts';
import { signIn } from './front-server.ts';
import { createTemporaryFolder } from './temporary-folder.ts';
import { waitFor } from './wait-for.ts';

/** Another name of loopback, under which a page is as little trusted as one from the network. */
export const LAN_HOST = 'workspace.test';
export const PHONE: BrowserContextOptions = { viewport: { width: 360, height: 740 }, isMobile: true, hasTouch: true };
export const NO_DESKTOP = { DISPLAY: '', WAYLAND_DISPLAY: '', KESTUI_E2E_HIDDEN: '0', ORVEL_BROWSER: 'none' };

/** Below those that a system gives out by itself, or another test could get it before the application listens. */
export async function findFreePort(): Promise<number> {
  const port = randomInt(26_000, 32_000);
  const server = createServer().listen(port, '127.0.0.1');
  try {
    await once(server, 'listening');
  } catch {
    // The port is taken.
    return findFreePort();
  }
  await once(server.close(), 'close');
  return port;
}

/** Runs `--resetpass`, and gives the password that it prints. */
export async function resetPassword(userDataDir: string): Promise<string> {
  await using host = startHost({ userDataDir, args: ['--resetpass'], env: NO_DESKTOP });
  const exitCode = await host.exited;
  const password = await waitFor('the password', () => /New password:\n(\w+)\n/.exec(host.getOutput())?.[1]);
  if (exitCode !== 0) throw new Error(`The reset failed:\n${host.getOutput()}`);
  return password;
}

/** The application as a server without a display, set up as the README says. `backend` calls it as a browser. */
export async function startHeadless() {
  const folder = createTemporaryFolder();
  const password = await resetPassword(folder.path);
  const port = await findFreePort();
  const host = startHost({ userDataDir: folder.path, args: ['--webui', '--port', String(port)], env: NO_DESKTOP });
  const stop = () => host.stop().finally(folder.remove);
  try {
    await waitFor('the server', () => host.getOutput().includes('Headless server started'), 60_000);
    const url = `http://127.0.0.1:${port}`;
    const backend = await signIn(url, { password });
    return { ...host, password, url, lanUrl: `http://${LAN_HOST}:${port}`, backend, stop, [Symbol.asyncDispose]: stop };
  } catch (error) {
    await stop();
    throw error;
  }
}

/** An ordinary browser. Each page that it opens knows nothing of the others. */
export async function startVisitorBrowser() {
  const browser = await chromium.launch({
    executablePath: await ensureBrowser(),
    args: [`--host-resolver-rules=MAP ${LAN_HOST} 127.0.0.1`, '--no-proxy-server'],
  });
  async function open(url: string, options?: BrowserContextOptions): Promise<Page> {
    const page = await browser.newPage({ locale: 'en-US', ...options });
    await page.goto(url);
    return page;
  }
  const stop = () => browser.close();
  return { open, stop, [Symbol.asyncDispose]: stop };
}

export async function submitLogin(page: Page, password: string, username = 'admin'): Promise<void> {
  await page.locator('[name=username]').fill(username);
  await page.locator('[name=password]').fill(password);
  await page.locator('[name=password]').press('Enter');
}
