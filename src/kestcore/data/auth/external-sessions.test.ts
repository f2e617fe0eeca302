/*
 * Checks who may open an external session and when such a session still counts. One backend and
 * one session, opened before the tests, serve both of them. The first test goes over HTTP, while
 * the second asks `createExternalSessions` directly with the same secret and folder.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import {
  BOOTSTRAP_SECRET_HEADER,
  BOOTSTRAP_SECRET_VARIABLE,
  CSRF_COOKIE,
  CSRF_HEADER,
  EXTERNAL_SESSIONS_PATH,
  type ExternalSession,
} from '../../../common/managed-account.ts';
import { createExternalSessions } from './external-sessions.ts';

const SECRET = 'bootstrap';
const backend = await startTestBackend({
  args: ['--identity-mode', 'orvel'],
  env: { [BOOTSTRAP_SECRET_VARIABLE]: SECRET },
});
after(() => backend.stop());

function open(headers: Record<string, string>): Promise<Response> {
  return fetch(backend.url + EXTERNAL_SESSIONS_PATH, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify({ id: '1', username: 'ada' }),
  });
}

const opened = await open({ ...backend.asHost.headers, [BOOTSTRAP_SECRET_HEADER]: SECRET });
const { access_token, csrf_token, expires_at_ms }: ExternalSession = JSON.parse(await opened.text()).data;
/**
 * All three parts are needed together: the signed token, and the CSRF value in both cookie and
 * header.
 */
const session = {
  authorization: `Bearer ${access_token}`,
  cookie: `${CSRF_COOKIE}=${csrf_token}`,
  [CSRF_HEADER]: csrf_token,
};

test('only the host opens a session, and only with the bootstrap secret', async () => {
  for (const [who, headers, status] of [
    ['the host without it', backend.asHost.headers, 403],
    ['a window', { ...backend.headers, ...session }, 403],
    ['a paired browser', { ...session, [BOOTSTRAP_SECRET_HEADER]: SECRET }, 403],
    ['a stranger', { [BOOTSTRAP_SECRET_HEADER]: SECRET }, 401],
  ] as const) {
    // Without a session the answer is 401; a valid session that is not the host's gets 403, even
    // with the right secret.
    assert.equal((await open(headers)).status, status, who);
  }
});

test("a session holds only whole, for ten minutes, and on its own account's folder", (t) => {
  // This instance never opened the session. It can accept it because the signature depends on the
  // secret and the folder alone.
  const { findSession } = createExternalSessions(SECRET, backend.dataDir);
  assert.ok(findSession(session));
  assert.equal(findSession({ ...session, [CSRF_HEADER]: undefined }), undefined);
  // The added letter changes the signed text before the dot, so the signature no longer fits.
  assert.equal(findSession({ ...session, authorization: session.authorization.replace('.', 'A.') }), undefined);
  assert.equal(createExternalSessions(SECRET, `${backend.dataDir}-other`).findSession(session), undefined);
  // At exactly the expiry time the session is already over, since the expiry must be later than
  // now.
  t.mock.method(Date, 'now', () => expires_at_ms);
  assert.equal(findSession(session), undefined);
});
