/*
 * Runs the desktop bridge against a real test backend and asks it over the local bridge, as a
 * window would. Each launch first writes the preferences to the backend, then starts the bridge,
 * which restores the server from them. The tests share one backend and its administrator, so their
 * order matters: the generated password has to be seen before a later step sets another.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { setPassword, signIn } from '../../../../test/support/front-server.ts';
import { silenceConsole } from '../../../../test/support/page-globals.ts';
import { startServer } from '../../../../test/support/site.ts';
import { findFreePort } from '../../../../test/support/webui.ts';
import { bridge } from '../../../common/bridge/bridge.ts';
import { broadcastToAll } from '../../base/bridge/browsers.ts';
import { initWebuiBridge } from './desktop-webui.ts';

silenceConsole();
const backend = await startTestBackend();
after(() => backend.stop());
globalThis.__backendPort = backend.port;
globalThis.__orvelCoreHeaders = () => backend.asHost.headers;

async function launchWith(port: number, former: Record<string, unknown> = {}) {
  const present = { 'webui.desktop.enabled': true, 'webui.desktop.port': port };
  // Keys found in `former` are overwritten with null here, because a value from the backend would
  // win over the one in the old store.
  await backend.call('PUT', '/api/settings/client', {
    ...present,
    ...Object.fromEntries(Object.keys(former).map((key) => [key, null])),
  });
  // `isReady` is true from the start, so the restore begins within this call and `onChange` has
  // nothing to report.
  const { stop } = initWebuiBridge(
    { getPort: () => backend.port, isReady: () => true, onChange: () => () => {} },
    true,
    { getSync: (key) => former[key] },
  );
  return { [Symbol.asyncDispose]: stop };
}

test('the server of the last session is back before the first window hears its state', async () => {
  const port = await findFreePort();
  await using _ = await launchWith(port);
  // A restore makes no password, hence the undefined `initialPassword`.
  const expected = { running: true, port, allowRemote: false, adminUsername: 'admin', initialPassword: undefined };
  assert.partialDeepStrictEqual(await bridge.invokeLocal('webui.get-status'), expected);
  assert.equal((await fetch(`http://127.0.0.1:${port}/api/auth/status`)).status, 200);
});

test('what a former version kept counts until it has reached the backend', async () => {
  const port = await findFreePort();
  // Port 1 is never tried: `former` has the same key, so the backend gets null for it and the free
  // port from the old store counts.
  await using _ = await launchWith(1, { 'webui.desktop.enabled': true, 'webui.desktop.port': port });
  assert.partialDeepStrictEqual(await bridge.invokeLocal('webui.get-status'), { running: true, port });
});

test('a server that cannot come back is not tried again, and a window is told once', async () => {
  // This server holds the port for the whole test, so the restore fails when it tries to listen.
  using other = await startServer();
  await using _ = await launchWith(other.port);
  // With no server running, the status falls back to the default port instead of the one that
  // failed.
  assert.partialDeepStrictEqual(await bridge.invokeLocal('webui.get-status'), { running: false, port: 25808 });
  assert.partialDeepStrictEqual(await backend.call('GET', '/api/settings/client'), { 'webui.desktop.enabled': false });
  assert.equal(await bridge.invokeLocal('webui.take-failed-restore'), other.port);
  assert.equal(await bridge.invokeLocal('webui.take-failed-restore'), null);
});

test('the first password is told until it is changed, also after a restart for remote access', async () => {
  const port = await findFreePort();
  await using _ = await launchWith(port);
  // The restored server already has this port; `start` stops it first, so the same number can be
  // used again.
  const { initialPassword } = Object(await bridge.invokeLocal('webui.start', { port }));
  await signIn(backend.url, { password: initialPassword });
  // The second start makes no new password, and the answer comes from the one kept in memory.
  assert.partialDeepStrictEqual(await bridge.invokeLocal('webui.start', { port }), { initialPassword });
  await setPassword(backend);
  assert.equal(Object(await bridge.invokeLocal('webui.get-status')).initialPassword, undefined);
});

test("browsers hear of the server, but neither its password nor the desktop's own events", async () => {
  await setPassword(backend);
  using events = await (await signIn(backend.url)).openSocket();
  broadcastToAll('deep-link.received', { api_key: 'secret' });
  broadcastToAll('webui.status-changed', { running: true, initialPassword: 'secret' });
  assert.deepEqual(await events.waitForEvent('webui.status-changed'), { running: true });
  // The desktop event was sent first, so had it been let through, its frame would be counted by
  // now.
  assert.equal(events.frames.length, 1);
});
