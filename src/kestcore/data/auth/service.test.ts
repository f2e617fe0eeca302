import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { openDatabase } from '../../base/database/open.ts';
import { formatSessionCookies } from './cookie.ts';
import { createAuthService } from './service.ts';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

function startService(t: TestContext, onQrTokenSpent = () => {}) {
  t.mock.timers.enable({ apis: ['Date', 'setInterval'], now: Date.now() });
  const folder = createTemporaryFolder();
  const database = openDatabase(folder.path, false);
  t.after(() => {
    database.close();
    folder.remove();
  });
  return createAuthService(database, onQrTokenSpent);
}

test('a QR link signs in once, and for five minutes', (t) => {
  const auth = startService(t);
  const [used, late] = [auth.createQrToken(), auth.createQrToken()];
  t.mock.timers.tick(4.5 * MINUTE_MS);
  auth.redeemQrToken(used.token, {});
  assert.throws(() => auth.redeemQrToken(used.token, {}), { status: 401 });
  t.mock.timers.tick(MINUTE_MS);
  assert.throws(() => auth.redeemQrToken(late.token, {}), { status: 401 });
});

test('a new password also shuts out a QR link that was handed out before', async (t) => {
  const onSpent = t.mock.fn();
  const auth = startService(t, onSpent);
  const { token } = auth.createQrToken();
  await auth.resetPassword();
  assert.equal(onSpent.mock.callCount(), 1);
  assert.throws(() => auth.redeemQrToken(token, {}), { status: 401 });
});

test('a session lasts while it is used, and its expiry reaches who watches it', (t) => {
  const auth = startService(t);
  const headers = { cookie: `a=b; ${formatSessionCookies(auth.redeemQrToken(auth.createQrToken().token, {}), {})}` };
  const onEnd = t.mock.fn();
  auth.findSession(headers)?.watch(onEnd);
  for (let day = 0; day < 3; day += 1) {
    t.mock.timers.tick(20 * HOUR_MS);
    assert.ok(auth.findSession(headers));
  }
  t.mock.timers.tick(25 * HOUR_MS);
  assert.deepEqual([auth.findSession(headers), onEnd.mock.callCount()], [undefined, 1]);
});

test('however long a stranger guesses, the owner waits a minute at most, and not at all in a known browser', async (t) => {
  const auth = startService(t);
  const password = await auth.resetPassword();
  const logIn = (offered: string, headers = {}) =>
    auth.logIn({ username: 'admin', password: offered, remember: false }, headers);
  const known = { cookie: `kestui-known=${auth.introduceBrowser({})}` };
  for (let guess = 0; guess < 10; guess += 1) {
    t.mock.timers.tick(MINUTE_MS);
    await assert.rejects(logIn('guess'), { status: 401 });
  }
  t.mock.timers.tick(MINUTE_MS - 1);
  await assert.rejects(logIn(password), { status: 429 });
  await assert.rejects(logIn(password, { cookie: 'kestui-known=me.forged' }), { status: 429 });
  await logIn(password, known);
  for (let guess = 0; guess < 5; guess += 1) await assert.rejects(logIn('guess', known), { status: 401 });
  await assert.rejects(logIn(password, known), { status: 429 });
  t.mock.timers.tick(1);
  await logIn(password);
});
