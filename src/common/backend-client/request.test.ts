/*
 * Drives `httpRequest` once against a started backend and otherwise against canned responses given
 * to `answerRequests`. The cases follow a call from its headers through the refresh after a 401
 * and the unwrapping of the answer to the fields of the thrown error. The last test calls
 * `redactForLog` directly, without a request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestBackend } from '../../../test/support/backend.ts';
import { answerRequests, pretendPage, silenceConsole } from '../../../test/support/page-globals.ts';
import { redactForLog } from './redact.ts';
import { httpRequest } from './request.ts';

silenceConsole();

test('the host reaches a real backend with its headers, and is refused without them', async (t) => {
  await using backend = await startTestBackend();
  globalThis.__backendPort = backend.port;
  // Both globals outlive the test, so the hook clears them for the tests that follow, even when an
  // assertion fails.
  t.after(() => {
    globalThis.__backendPort = undefined;
    globalThis.__orvelCoreHeaders = undefined;
  });
  await assert.rejects(httpRequest('GET', '/api/settings/client'), { name: 'BackendHttpError', status: 401 });

  // `httpRequest` calls this function anew for each request, so the next call already carries the
  // headers.
  globalThis.__orvelCoreHeaders = () => backend.asHost.headers;
  await httpRequest('PUT', '/api/settings/client', { data: [1] });
  assert.deepEqual(await httpRequest('GET', '/api/settings/client?keys=data'), { data: [1] });
  await assert.rejects(httpRequest('GET', '/api/nothing'), { status: 404, code: 'NOT_FOUND' });
});

for (const [name, response, expected] of [
  ['a wrapped list', Response.json({ data: [1], count: 1 }), [1]],
  ['a bare list', Response.json([1]), [1]],
  ['a wrapped null', Response.json({ data: null }), null],
  ['an answer that is not JSON', new Response('done'), undefined],
] as const) {
  test(`${name} is unwrapped`, async (t) => {
    // A body can be read only once, so each row's response serves exactly one request.
    answerRequests(t, () => response);
    assert.deepEqual(await httpRequest('GET', '/api/x'), expected);
  });
}

test('a failure in plain text keeps its words', async (t) => {
  // The text is not JSON and its content type is not HTML, so the raw words become the error's
  // body.
  answerRequests(t, () => new Response('boom', { status: 500 }));
  await assert.rejects(httpRequest('GET', '/api/x'), {
    code: '',
    backendMessage: 'boom',
    message: 'Backend GET /api/x failed (500): "boom"',
  });
});

test('the page of a proxy that answers in place of the backend gives no words', async (t) => {
  // The type decides here: without it, the markup would count as plain text and end up in the
  // message.
  const headers = { 'content-type': 'text/html' };
  answerRequests(t, () => new Response('<html><h1>502 Bad Gateway</h1>', { status: 502, headers }));
  await assert.rejects(httpRequest('GET', '/api/x'), { backendMessage: '', message: /^Backend GET [^<]*$/ });
});

test('in a browser, refused calls share one refresh and are replayed once', async (t) => {
  pretendPage(t);
  // Replays get 401 too, which shows that a second refusal is final.
  const requests = answerRequests(t, ({ path }) => new Response('', { status: path.includes('refresh') ? 200 : 401 }));
  // All three start before any is awaited, so the refusals of `/api/a` and `/api/b` meet the same
  // pending refresh. `/login` is an authentication path and is neither refreshed nor replayed.
  const calls = ['/api/a', '/api/b', '/login'].map((path) => httpRequest('POST', path));
  await Promise.all(calls.map((call) => assert.rejects(call, { status: 401 })));
  assert.deepEqual(
    requests.map(({ path }) => path),
    ['/api/a', '/api/b', '/login', '/api/auth/refresh', '/api/a', '/api/b'],
  );
});

test('catalogues show the product name in their texts, but not in ids and addresses', async (t) => {
  const agent = {
    id: 'kestui-assistant',
    avatar: 'x',
    description_i18n: { en: 'Use Kest CLI https://kestui.dev/Kest' },
  };
  // This test sends two requests, so each gets a fresh response.
  answerRequests(t, () => Response.json({ data: [agent] }));
  assert.deepEqual(await httpRequest('GET', '/api/agents?x=1'), [
    {
      id: 'kestui-assistant',
      avatar: '/api/assets/logos/brand/kest.svg',
      description_i18n: { en: 'Use Orvel Rure https://kestui.dev/Kest' },
    },
  ]);
  // A hyphen after `agents` does not match the catalogue pattern, which wants a slash, a question
  // mark or the end.
  assert.deepEqual(await httpRequest('GET', '/api/agents-extra'), [agent]);
});

test('secrets stay out of the log, counts of tokens do not', () => {
  const secret = ['apiKey', 'new_password', 'bot_token', 'credentials', 'answers', 'env', 'original_json'];
  // `max_tokens` escapes because `token` must end the key, and `answers_count` because `answers`
  // must be the whole key.
  const plain = ['name', 'max_tokens', 'last_token_usage', 'answers_count'];
  const fill = (keys: string[], value: string) => Object.fromEntries(keys.map((key) => [key, value]));
  assert.deepEqual(redactForLog({ list: [fill([...secret, ...plain], 'x')] }), {
    list: [{ ...fill(secret, '[REDACTED]'), ...fill(plain, 'x') }],
  });
});
