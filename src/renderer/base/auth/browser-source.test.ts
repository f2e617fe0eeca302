/*
 * Drives the browser's login source with a faked page and faked server answers, then reads the
 * outcome from authStore and signOutPending, module state that all tests here share. Retries are
 * stepped through by mocking setTimeout alone. A tick that starts a retry is followed by a wait,
 * since the retry's promise is not handed to the test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerRequests, pretendPage, silenceConsole } from '../../../../test/support/page-globals.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { createBrowserAuthSource } from './browser-source.ts';
import { authStore } from './session.ts';
import { signOutPending } from './sign-out.ts';

silenceConsole();

const user = { id: '1', username: 'ada' };
const credentials = { username: 'ada', password: 'secret' };
const signedIn = () => Response.json({ success: true, user });
const refusal = (status: number, body = {}) => Response.json(body, { status });

test('a lapsed session is renewed once, also when the status request fails', async (context) => {
  pretendPage(context);
  let isRenewed = false;
  answerRequests(context, ({ path }) => {
    if (path === '/api/auth/status') throw new Error('No route');
    // Set before the answer is chosen, so the renewal request itself already succeeds. The user
    // request gets 401 the first time and the user the second time.
    isRenewed ||= path === '/api/auth/refresh';
    return isRenewed ? signedIn() : refusal(401);
  });
  await createBrowserAuthSource().refresh();
  assert.deepEqual(authStore.get(), { status: 'authenticated', ready: true, user, remote: false, commercial: false });
});

test('a server that is away signs nobody out, and is asked again', async (context) => {
  pretendPage(context);
  context.mock.timers.enable({ apis: ['setTimeout'] });
  // A function, so that each request gets a fresh Response, whose body can be read only once.
  let answer = () => refusal(502);
  answerRequests(context, () => answer());
  await createBrowserAuthSource().refresh();
  assert.equal(authStore.get().status, 'unreachable');
  answer = signedIn;
  context.mock.timers.tick(3_000);
  await waitFor('the sign-in to be found', () => authStore.get().status === 'authenticated');
});

test('a check that a newer one overtakes changes nothing', async (context) => {
  pretendPage(context);
  const lateAnswer = Promise.withResolvers<Response>();
  const source = createBrowserAuthSource();
  // The first check calls fetch before it first gives way, so it holds this promise even after the
  // next stub takes over.
  context.mock.method(globalThis, 'fetch', () => lateAnswer.promise);
  const first = source.refresh();
  answerRequests(context, () => refusal(403));
  await source.refresh();
  // Would set remote to true if heeded. This stub ignores the abort, so only the check's own look
  // at its signal stops it.
  lateAnswer.resolve(Response.json({ remote: true, success: true, user }));
  await first;
  assert.partialDeepStrictEqual(authStore.get(), { status: 'unauthenticated', user: null, remote: false });
});

// The last answer is no JSON, so reading it throws and gives networkError, where the readable body
// with status 500 gives serverError.
for (const [answer, expected] of [
  [refusal(401, { message: 'Wrong password' }), { code: 'invalidCredentials', message: 'Wrong password' }],
  [refusal(403), { code: 'csrfError', shouldClearCache: true }],
  [refusal(429), { code: 'tooManyAttempts' }],
  [refusal(500), { code: 'serverError' }],
  [refusal(200, { success: false }), { code: 'unknown', message: 'Login failed' }],
  [new Response('<html>', { status: 502 }), { code: 'networkError' }],
] as const) {
  test(`a sign-in answered with ${answer.status} fails as "${expected.code}"`, async (context) => {
    const removed: string[] = [];
    // With removeItem on the prototype, Object.keys lists just the stored keys, as it does for
    // real local storage.
    const storage = Object.create({ removeItem: (key: string) => removed.push(key) });
    pretendPage(context, { localStorage: Object.assign(storage, { csrf_token: 'x', i18nextLng: 'fa-IR' }) });
    answerRequests(context, () => answer);
    assert.partialDeepStrictEqual(await createBrowserAuthSource().login(credentials), { success: false, ...expected });
    assert.deepEqual(removed, answer.status === 403 ? ['csrf_token'] : []);
  });
}

test('a sign-out that no server hears of is not taken for one: it is said, sent again, and lets nobody in', async (context) => {
  const reconnect = context.mock.fn();
  pretendPage(context, { __websocketReconnect: reconnect, localStorage: {} });
  context.mock.timers.enable({ apis: ['setTimeout'] });
  let isAway = false;
  let hasSession = false;
  answerRequests(context, ({ path }) => {
    if (isAway && path === '/logout') return refusal(502);
    if (path === '/login') hasSession = true;
    if (path === '/logout') hasSession = false;
    return hasSession ? signedIn() : refusal(401);
  });
  const source = createBrowserAuthSource();
  assert.deepEqual(await source.login(credentials), { success: true });
  assert.deepEqual([authStore.get().user, reconnect.mock.callCount()], [user, 1]);

  isAway = true;
  await source.logout();
  assert.partialDeepStrictEqual(authStore.get(), { status: 'unauthenticated', user: null });
  assert.equal(signOutPending.get(), true);
  // This check sends the sign-out again, gets 502 again, and therefore does not ask for the user.
  await source.refresh();
  assert.equal(authStore.get().user, null, 'the server would still know the user');

  isAway = false;
  context.mock.timers.tick(3_000);
  await waitFor('the sign-out to arrive', () => !hasSession && !signOutPending.get());
  await source.login(credentials);
  // Longer than the 3000 ms between retries, so a sign-out timer left running would end the new
  // session here.
  context.mock.timers.tick(10_000);
  assert.equal(hasSession, true);
});
