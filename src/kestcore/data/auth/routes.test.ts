/*
 * Runs the login, session and administrator routes against real backends over HTTP and sockets.
 * Each test starts a backend of its own, so failed logins, sessions and passwords of one test
 * cannot disturb another. Most of them set a password first, because nobody can sign in before
 * that.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createClient } from '../../../../test/support/backend-client.ts';
import { listFilesHolding } from '../../../../test/support/files-holding.ts';
import { postLogin, setPassword, signIn, TEST_PASSWORD } from '../../../../test/support/front-server.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { AUTH_EXPIRED_FRAME } from '../../../common/bridge/protocol.ts';

test('only the right name and password sign in, and nothing does before there is a password', async () => {
  await using backend = await startTestBackend();
  // An empty password must not match the missing one.
  assert.equal((await postLogin(backend.url, { password: '' })).status, 401);
  await setPassword(backend);
  assert.equal((await postLogin(backend.url, { password: `${TEST_PASSWORD} ` })).status, 401);
  assert.equal((await postLogin(backend.url, { username: 'root' })).status, 401);
  // The name and password are right, but `fetch` labels a plain string as text, so the request is
  // refused for its content type alone.
  const asForm = { method: 'POST', body: JSON.stringify({ username: 'admin', password: TEST_PASSWORD }) };
  assert.equal((await fetch(`${backend.url}/login`, asForm)).status, 403);

  const answer = await postLogin(backend.url);
  assert.deepEqual(await answer.json(), { success: true, user: { id: 'local', username: 'admin' } });
  // The pattern ends after SameSite, so there is no Max-Age: without `remember` the browser drops
  // the cookie when its own session ends.
  assert.match(answer.headers.getSetCookie()[0] ?? '', /; Path=\/; HttpOnly; SameSite=Strict$/);
  assert.equal((await fetch(`${backend.url}/login`, { redirect: 'manual' })).headers.get('location'), '/#/login');
});

test('guesses that are sent together are slowed like any others', async () => {
  await using backend = await startTestBackend();
  await setPassword(backend);
  const answers = await Promise.all(Array.from({ length: 30 }, () => postLogin(backend.url, { password: 'guess' })));
  const countOf = (wanted: number) => answers.filter(({ status }) => status === wanted).length;
  // Five guesses get checked and 25 are turned away. Were failures counted only after the slow
  // hashing, all 30 could slip through at once.
  assert.deepEqual([countOf(401), countOf(429)], [5, 25]);
});

test('a sign-out ends the copy of its cookie and its socket, and no other session', async () => {
  await using backend = await startTestBackend();
  await setPassword(backend);
  const [leaving, staying] = [await signIn(backend.url), await signIn(backend.url)];
  using ended = await leaving.openSocket();
  using kept = await staying.openSocket();
  // Listens before the sign-out, since `once` would miss a close that has already happened.
  const closed = once(ended.socket, 'close');

  assert.match((await leaving.request('/logout', { method: 'POST' })).headers.get('set-cookie') ?? '', /Max-Age=0/);
  // The last frame says why before the socket closes, so the page can tell an ended login from a
  // lost connection.
  assert.deepEqual([(await closed)[0], ended.frames.at(-1)?.name], [1008, AUTH_EXPIRED_FRAME]);
  await assert.rejects(leaving.call('GET', '/api/settings/client'), { status: 401 });
  await assert.rejects(leaving.call('POST', '/api/auth/refresh'), { status: 401 });

  await staying.call('PATCH', '/api/settings', { language: 'fa-IR' });
  // The other session can still change settings, and its socket still hears of it.
  await kept.waitForEvent('system-settings:language-changed');
});

test('behind TLS the cookie is sent over TLS alone, also that of a former release, and beside one of the plain address', async () => {
  await using backend = await startTestBackend();
  await setPassword(backend);
  const origin = 'https://workspace.test';
  const ask = async (path: string, cookie = '', body = '') => {
    const headers = { origin, cookie, 'content-type': 'application/json' };
    const answer = await fetch(backend.url + path, { method: 'POST', headers, body });
    return { status: answer.status, cookies: answer.headers.getSetCookie() };
  };
  const { cookies } = await ask('/login', '', JSON.stringify({ username: 'admin', password: TEST_PASSWORD }));
  // The session cookie and the mark of a known browser, which has none yet.
  assert.equal(cookies.length, 2);
  for (const cookie of cookies) assert.match(cookie, /^__Secure-[\w-]+=[^;]+; Secure; /);

  const [secure = ''] = (cookies[0] ?? '').split(';');
  // The same token under the bare name, as a browser would still hold it from a former release.
  const former = secure.replace('__Secure-', '');
  // The bare cookie carries the very token being renewed, so the answer sets the secure cookie and
  // clears the bare one.
  const [renewed = '', cleared = ''] = (await ask('/api/auth/refresh', former)).cookies;
  assert.ok(renewed.startsWith(`${secure}; Secure`));
  assert.match(cleared, /^kestui-session=; .*Max-Age=0/);

  const plain = String((await signIn(backend.url)).headers.cookie);
  const both = `${plain}; ${secure}`;
  // Here the plain cookie belongs to another session, so its token differs and it is not cleared.
  // Only the renewed cookie comes back.
  assert.deepEqual((await ask('/api/auth/refresh', both)).cookies.length, 1);
  await ask('/logout', both);
  // One sign-out has ended the sessions of both cookies; each is tried alone, so neither can hide
  // behind the other.
  for (const cookie of [plain, secure]) assert.equal((await ask('/api/auth/refresh', cookie)).status, 401);
});

test('a remembered session outlives the backend, and neither it nor the password is on disk', async () => {
  using folder = createTemporaryFolder();
  await using first = await startTestBackend({ dataDir: folder.path });
  await setPassword(first);
  const { headers } = await signIn(first.url, { remember: true });
  // Killed without a chance to write anything on the way out, so the session must have been saved
  // before.
  await first.stop('SIGKILL');

  // Finding the hash proves that the search reads the right files; otherwise finding no secret
  // below would mean nothing.
  assert.notDeepEqual(listFilesHolding(folder.path, 'scrypt$'), []);
  for (const secret of [TEST_PASSWORD, headers.cookie?.split('=')[1] ?? '']) {
    assert.deepEqual(listFilesHolding(folder.path, secret), []);
  }

  await using second = await startTestBackend({ dataDir: folder.path });
  const renewed = await createClient(second.url, headers).request('/api/auth/refresh', { method: 'POST' });
  // At least seven digits means 1,000,000 seconds or more, over eleven days.
  assert.match(renewed.headers.get('set-cookie') ?? '', /Max-Age=\d{7}/);
});

test('a new password or name replaces the old, and a bad one is refused with its reasons', async () => {
  await using backend = await startTestBackend();
  const rename = (name: string) => backend.call('POST', '/api/webui/change-username', { new_username: name });
  // All faults are reported together, in the order in which `findPasswordFaults` collects them.
  await assert.rejects(setPassword(backend, 'qwerty'), { message: 'PASSWORD_TOO_SHORT; PASSWORD_TOO_COMMON' });
  await assert.rejects(setPassword(backend, 'Password123'), { message: 'PASSWORD_TOO_COMMON' });
  // One more than the 128 characters allowed.
  await assert.rejects(setPassword(backend, 'x'.repeat(129)), { message: 'PASSWORD_TOO_LONG' });
  // Outer spaces are trimmed, as the accepted ' a-b_c ' shows below, so ' ab ' fails for what is
  // left of it.
  for (const name of [' ab ', '_ab', 'ab-', 'a b', 'äbc', 'a'.repeat(33)]) {
    await assert.rejects(rename(name), { status: 400 }, name);
  }

  await setPassword(backend);
  using before = await (await signIn(backend.url)).openSocket();
  const closed = once(before.socket, 'close');
  assert.deepEqual(await rename(' a-b_c '), { username: 'a-b_c' });
  const { new_password } = await backend.call<{ new_password: string }>('POST', '/api/webui/reset-password');
  assert.equal((await closed)[0], 1008);
  // The new name with the old password, so only the reset can be the reason for the refusal.
  assert.equal((await postLogin(backend.url, { username: 'a-b_c' })).status, 401);
  await signIn(backend.url, { username: 'a-b_c', password: new_password });
});
