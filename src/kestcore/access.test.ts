import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, test } from 'node:test';
import { WebSocket } from 'ws';
import { createBackendClient, createClient } from '../../test/support/backend-client.ts';
import { setPassword, signIn } from '../../test/support/front-server.ts';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { CALLER_HEADER, HOST_SECRET_VARIABLE } from '../common/backend-protocol.ts';
import { AUTH_EXPIRED_FRAME } from '../common/bridge/protocol.ts';
import { startBackend } from './app.ts';
import type { Route } from './base/http/route.ts';
import { readOptions } from './base/process/options.ts';

/** Anybody on the network may call these. Think twice before you add one. */
const PUBLIC_ROUTES = [
  'GET /api/auth/status',
  'GET /health',
  'GET /login',
  'GET /logout',
  'POST /api/auth/qr-login',
  'POST /login',
];

const folder = createTemporaryFolder();
const backend = await startBackend(
  readOptions(['--port', '0', '--data-dir', folder.path], { [HOST_SECRET_VARIABLE]: 'secret' }),
);
after(() => backend.stop().finally(folder.remove));
const desktop = createBackendClient(backend.port, 'secret');
await setPassword(desktop);
const browser = await signIn(desktop.url);

const nameOf = ({ method, path }: Route) => `${method} ${path}`;
const guarded = backend.routes.filter((route) => !PUBLIC_ROUTES.includes(nameOf(route)));

/** 405 is how a tool server tells everybody that it has no stream. */
async function assertRefused(routes: Route[], headers: Record<string, string>, status: number): Promise<void> {
  assert.notEqual(routes.length, 0);
  for (const route of routes) {
    const answer = await fetch(desktop.url + route.path.replaceAll(/:\w+/g, 'x'), { method: route.method, headers });
    const expected = route.access === 'token' ? [401, 405] : [status];
    assert.ok(expected.includes(answer.status), `${nameOf(route)} answered ${answer.status}`);
    await answer.arrayBuffer();
  }
}

test('no route but the few public ones answers a stranger, whatever he claims', async () => {
  await assertRefused(guarded, {}, 401);
  await assertRefused(guarded, { cookie: 'kestui-session=guess', authorization: 'Bearer guess' }, 401);
  await assertRefused(guarded, createBackendClient(backend.port, '', 'host').headers, 401);
});

test('no route answers a page of another site that rides on the cookie', async () => {
  await assertRefused(guarded, { ...browser.headers, origin: 'http://127.0.0.1:3000' }, 403);
  await assertRefused(guarded, { ...browser.headers, origin: 'null' }, 403);
  await assertRefused(guarded, { cookie: browser.headers.cookie ?? '', 'sec-fetch-site': 'same-site' }, 403);
});

test("a session opens neither the administrator's, the internal, the desktop's nor the tools' routes", async () => {
  const closed = guarded.filter(({ access, path }) => access !== 'user' || /\/(webui|internal)\//.test(path));
  await assertRefused(closed, { ...browser.headers, [CALLER_HEADER]: 'host' }, 403);
  for (const path of ['/api/ws-token', '/api/auth/internal/external-sessions', '/api/x/../webui/reset-password']) {
    await assert.rejects(browser.call('POST', path), { status: 403 }, path);
  }
  for (const path of ['/api//webui/reset-password', '/api/WEBUI/reset-password', '/api/%77ebui/reset-password']) {
    await assert.rejects(browser.call('POST', path), { status: 404 }, path);
  }
});

test('a browser gets masks, also when it claims to be the host', async () => {
  const provider = { name: 'Own', platform: 'custom', base_url: 'http://127.0.0.1:9', api_key: 'sk-very-secret-key' };
  await browser.call('POST', '/api/providers', { ...provider, models: ['m'] });
  const claimant = createClient(browser.url, { ...browser.headers, [CALLER_HEADER]: 'host' });
  const listed = JSON.stringify(await claimant.call('GET', '/api/providers'));
  assert.match(listed, /Own/);
  assert.doesNotMatch(listed, /very-secret/);
});

for (const [who, headers] of [
  ['a stranger', {}],
  ['a page of another site', { ...browser.headers, origin: 'http://127.0.0.1:3000' }],
] as const) {
  test(`every socket of ${who} is told to sign in, and closed`, async () => {
    const sockets = backend.routes.filter((route) => route.serveSocket);
    assert.ok(sockets.some(({ path }) => path === '/ws'));
    for (const { path } of sockets) {
      const socket = new WebSocket(desktop.url + path, { headers });
      const [[frame], [code]] = await Promise.all([once(socket, 'message'), once(socket, 'close')]);
      assert.deepEqual([JSON.parse(String(frame)), code], [{ name: AUTH_EXPIRED_FRAME }, 1008], path);
    }
  });
}
