/*
 * Runs a session against a test backend: a lapsed one must be renewed before a request goes out,
 * keep its identity through that, and let no window in once it is cleared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { BOOTSTRAP_SECRET_VARIABLE } from '../../../common/managed-account.ts';
import { CoreAccountSession, installCoreAccountTransport } from './core-session.ts';

test("a session that lapsed in the machine's sleep is renewed before a window's request goes out", async (t) => {
  const env = { [BOOTSTRAP_SECRET_VARIABLE]: 'bootstrap' };
  await using backend = await startTestBackend({ args: ['--identity-mode', 'orvel'], env });
  globalThis.__backendPort = backend.port;
  globalThis.__orvelCoreHeaders = () => backend.asHost.headers;
  const session = new CoreAccountSession('bootstrap');
  const transport = installCoreAccountTransport(session);
  const statusForWindow = async () => {
    const headers = { ...backend.headers, ...session.headers() };
    return (await fetch(`${backend.url}/api/conversations`, { headers })).status;
  };
  assert.equal(await statusForWindow(), 401);
  await session.open({ id: '1', username: 'ada' });
  const [before, identity] = [session.headers(), session.remoteIdentity()];

  // With the clock at this value the expiry lies in the past, so `headers` turns empty without any
  // waiting.
  const clock = t.mock.method(Date, 'now', () => Number.MAX_SAFE_INTEGER);
  assert.deepEqual(session.headers(), {});
  const prepared = transport.prepare();
  // `prepare` reads the clock before its first wait, so the renewal is already under way. The real
  // time must be back before the new session's expiry is judged.
  clock.mock.restore();
  await prepared;
  assert.notDeepEqual(session.headers(), before);
  assert.deepEqual([await statusForWindow(), session.remoteIdentity()], [200, identity]);

  session.clear();
  await transport.prepare();
  assert.equal(await statusForWindow(), 401);
});
