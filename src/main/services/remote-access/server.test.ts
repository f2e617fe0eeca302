/*
 * Runs the remote access server between real HTTP and WebSocket clients and a small backend that
 * records the headers it receives. Each test starts its own set, pairs browsers through the public
 * route, and then changes the desktop's account or the request to see what is refused. An empty
 * record proves that a refusal came before the backend was reached.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import type { IncomingHttpHeaders } from 'node:http';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { WebSocket, WebSocketServer } from 'ws';
import { sendRaw } from '../../../../test/support/front-server.ts';
import { moveToNetwork } from '../../../../test/support/network.ts';
import { startServer } from '../../../../test/support/site.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { startRemoteAccess } from './server.ts';

async function start(context: TestContext) {
  const folder = createTemporaryFolder();
  writeFileSync(join(folder.path, 'index.html'), 'The page');
  const reached: IncomingHttpHeaders[] = [];
  const backend = await startServer((request, response) => {
    reached.push(request.headers);
    response.writeHead(200, { 'set-cookie': 'own=1', 'cache-control': 'max-age=60' }).end('{}');
  });
  // Completes the upgrades that the proxy forwards, so a test can hold a socket open through the
  // whole chain.
  new WebSocketServer({ server: backend.server });
  const invalidated = Promise.withResolvers<void>();
  // Tests change this object while the server runs; the callbacks below read it at every call, so
  // a change takes effect at once.
  const desktop = { identity: 'ada', hasLapsed: false, answer: (name: string): unknown => name };
  const server = await startRemoteAccess({
    port: 0,
    staticDir: folder.path,
    getBackendPort: () => backend.port,
    identity: () => (desktop.hasLapsed ? undefined : desktop.identity),
    headers: (): Record<string, string> => (desktop.hasLapsed ? {} : { Authorization: 'Bearer account' }),
    async keepFresh() {
      desktop.hasLapsed = false;
    },
    invoke: async (name) => desktop.answer(name),
    onInvalidated: invalidated.resolve,
  });
  // Stops the front before the backend and removes the folder last; finally continues the chain
  // even when one step fails.
  context.after(() => server.stop().finally(backend.stop).finally(folder.remove));
  const origin = server.localUrl;

  const post = (path: string, body: unknown, cookie = '') =>
    fetch(origin + path, { method: 'POST', headers: { origin, cookie }, body: JSON.stringify(body) });

  async function pair(): Promise<string> {
    const answer = await post('/api/remote/pair', { code: server.issuePairing().token });
    assert.match(answer.headers.get('set-cookie') ?? '', /; HttpOnly; SameSite=Strict;/);
    // Keeps only the name and value, which is the form a browser sends back.
    return answer.headers.get('set-cookie')?.split(';')[0] ?? '';
  }

  /** Sends the path and the host as they are written, which `fetch` would not. */
  async function statusOf(call: string, headers: Record<string, string> = {}): Promise<number> {
    // The given headers are spread last, so a test can replace the host or the origin.
    const lines = Object.entries({ host: `127.0.0.1:${server.port}`, origin, connection: 'close', ...headers });
    const head = lines.map(([name, value]) => `${name}: ${value}\r\n`).join('');
    // The status is the second word of the answer's first line, as in "HTTP/1.1 401 Unauthorized".
    return Number((await sendRaw(server.port, `${call} HTTP/1.1\r\n${head}\r\n`)).split(' ')[1]);
  }

  async function openSocket(cookie: string, path = '/ws', from = origin): Promise<WebSocket> {
    const socket = new WebSocket(origin + path, { headers: { cookie, origin: from } });
    // once rejects when the socket emits an error, so a refused upgrade reaches assert.rejects
    // with its status in the message.
    await once(socket, 'open');
    return socket;
  }

  return { server, origin, desktop, reached, invalidated: invalidated.promise, post, pair, statusOf, openSocket };
}

test('without a session there is only the page, and none under a foreign name', async (t) => {
  const { server, reached, statusOf, openSocket } = await start(t);
  const cookie = `orvel-remote-session=${'0'.repeat(64)}`;
  // The second call spells the a of /api as %61. It has to count as the same path, since the need
  // for a session is judged after decoding.
  for (const call of ['GET /api/conversations', 'GET /%61pi/conversations', 'POST /api/remote/bridge', 'GET /ws']) {
    assert.equal(await statusOf(call, { cookie }), 401, call);
  }
  await assert.rejects(openSocket(cookie), /401/);
  assert.equal(await statusOf('GET /health'), 200);
  // The Host header must name both an own address and the port, so a bare localhost fails as well
  // as a wrong port or a foreign name.
  for (const host of ['localhost', 'localhost:1', `evil.example:${server.port}`]) {
    assert.equal(await statusOf('GET /', { host }), 403, host);
  }
  assert.deepEqual(reached, []);
});

test('a session reaches no forbidden path, however it is written, and serves no other site', async (t) => {
  const { reached, pair, statusOf, openSocket } = await start(t);
  const cookie = await pair();
  // Encoded letters and dot segments are resolved before the path is judged, so each spelling of a
  // closed path gets 403. An encoded backslash or null byte gets 400, and so does a lone percent
  // sign, on which decoding throws.
  for (const [call, status] of [
    ['POST /api/auth/internal/external-sessions', 403],
    ['POST /api/%77ebui/reset-password', 403],
    ['POST /api/x/../webui/reset-password', 403],
    ['POST /api/x/%2e%2e/webui/reset-password', 403],
    ['GET /api/ws-token', 403],
    ['GET /api/remote/pair', 403],
    ['GET /login', 403],
    ['GET /api/a%5cb', 400],
    ['GET /api/a%00', 400],
    ['GET /api/%', 400],
  ] as const) {
    assert.equal(await statusOf(call, { cookie }), status, call);
  }
  // Cookies are not kept apart by port, so a page on another port of this machine would send this
  // one along. The origin check is what tells the two apart.
  assert.equal(await statusOf('POST /api/conversations', { cookie, origin: 'http://127.0.0.1:3000' }), 403);
  await assert.rejects(openSocket(cookie, '/ws', 'http://127.0.0.1:3000'), /401/);
  // The socket's address is compared as a whole, so even a harmless query is refused.
  await assert.rejects(openSocket(cookie, '/ws?x=1'), /401/);
  assert.deepEqual(reached, []);
});

test('the backend sees the account and nothing that the browser claims; the browser gets none of its cookies', async (t) => {
  const { origin, reached, pair } = await start(t);
  const headers = {
    cookie: await pair(),
    authorization: 'Bearer own',
    'x-kestcore-caller': 'host',
    range: 'bytes=0-',
    'if-match': '7',
  };
  const answer = await fetch(`${origin}/api/auth/user`, { headers });
  assert.deepEqual([answer.headers.get('set-cookie'), answer.headers.get('cache-control')], [null, 'no-store']);
  // Host, connection and accept are set aside because the client and the proxy fill them in. The
  // rest must match exactly, which also proves that the cookie and the caller header were dropped.
  const { host, connection, accept, ...passed } = reached[0] ?? {};
  assert.deepEqual(passed, { authorization: 'Bearer account', range: 'bytes=0-', 'if-match': '7' });
});

test('of the host a browser may call only what is listed, and of the wallet only what reads', async (t) => {
  const { post, pair } = await start(t);
  const cookie = await pair();
  // The last case exceeds the limit of 65,536 bytes and is refused with 413 before its name is
  // looked at. The two commerce refusals show that the name alone is not enough.
  for (const [name, data, status] of [
    ['media.jobs', undefined, 200],
    ['rezu-account.commerce', { kind: 'wallet' }, 200],
    ['rezu-account.commerce', { kind: 'redeem' }, 403],
    ['rezu-account.commerce', undefined, 403],
    ['rezu-account.logout', undefined, 403],
    ['webui.create-pairing', undefined, 403],
    ['media.preview', { path: '/etc/logo.png' }, 403],
    ['media.quote', 'x'.repeat(70_000), 413],
  ] as const) {
    assert.equal((await post('/api/remote/bridge', { name, data }, cookie)).status, status, name);
  }
});

test("a logout ends that browser's socket and cookie, and nobody else's", async (t) => {
  const { post, pair, statusOf, openSocket } = await start(t);
  const [leaving, staying] = [await pair(), await pair()];
  const [ended, kept] = [await openSocket(leaving), await openSocket(staying)];
  // The wait for the close starts together with the request, since the event may come before the
  // answer and would then be missed.
  const [answer] = await Promise.all([post('/logout', {}, leaving), once(ended, 'close')]);
  assert.equal(answer.status, 200);
  assert.equal(await statusOf('GET /api/conversations', { cookie: leaving }), 401);
  assert.equal(await statusOf('GET /api/conversations', { cookie: staying }), 200);
  assert.equal(kept.readyState, WebSocket.OPEN);
});

test('a paired browser stays when the session of the account has lapsed in a sleep', async (t) => {
  const { desktop, pair, statusOf, openSocket } = await start(t);
  const cookie = await pair();
  const socket = await openSocket(cookie);
  // While this is set the account has no Authorization header and no session would count. The
  // request passes only because the server renews the account first.
  desktop.hasLapsed = true;
  assert.equal(await statusOf('GET /api/conversations', { cookie }), 200);
  // No request follows this time, so it is the periodic sweep that has to renew the account, and
  // it must do so before it judges the open socket.
  desktop.hasLapsed = true;
  await waitFor('the next look at the account', () => !desktop.hasLapsed);
  assert.equal(await statusOf('GET /api/conversations', { cookie }), 200);
  assert.equal(socket.readyState, WebSocket.OPEN);
});

test('a laptop that has changed its network is reached at its new address', async (t) => {
  const { server, statusOf } = await start(t);
  // The server is already running here, so this shows that both lanIP and the host check look the
  // addresses up afresh.
  moveToNetwork(t, '192.168.7.7');
  assert.equal(server.lanIP, '192.168.7.7');
  assert.equal(await statusOf('GET /', { host: `192.168.7.7:${server.port}` }), 200);
});

test('another account at the desktop ends everything, also an answer that is on its way', async (t) => {
  const { server, desktop, invalidated, post, pair, openSocket } = await start(t);
  const cookie = await pair();
  // Listens before the account changes, so that the close cannot slip by.
  const closed = once(await openSocket(cookie), 'close');
  const { token: code } = server.issuePairing();
  // The account changes while the call is being worked on. The session was good when the call
  // began, so only the check after it can hold back Bob's result.
  desktop.answer = () => {
    desktop.identity = 'bob';
    return "Bob's jobs";
  };
  assert.equal((await post('/api/remote/bridge', { name: 'media.jobs' }, cookie)).status, 401);
  await Promise.all([closed, invalidated]);
  // Handed over without its object, which works because issuePairing relies on the enclosing scope
  // and not on this.
  assert.throws(server.issuePairing, /Account changed/);

  // Going back to the first account revives nothing: the sweep has cleared the code issued earlier
  // and the session of the cookie.
  desktop.identity = 'ada';
  assert.equal((await post('/api/remote/pair', { code })).status, 401);
  assert.equal((await post('/api/remote/bridge', { name: 'media.jobs' }, cookie)).status, 401);
});
