/*
 * Tests the front server from outside, over real connections to a scripted backend or a small echo
 * server. Ordinary calls use `fetch`; where exact bytes matter, `sendRaw` or a bare socket is
 * used, since `fetch` tidies paths and headers before it sends them. The cases follow a connection
 * through its stages: the first line chooses the internal server or the backend, then come page
 * files, forwarded calls, sockets, time limits and the final stop.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { sendRaw, setPassword, signIn } from '../../../../test/support/front-server.ts';
import { moveToNetwork } from '../../../../test/support/network.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import { startServer } from '../../../../test/support/site.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { startWebHost, type WebHostOptions } from './front-server.ts';

const PAGE = '<!doctype html><title>The page</title>';
/**
 * 15,000 bytes of repetition, which shrink far below the 500 that the compression test allows.
 */
const SCRIPT = 'console.log(1);'.repeat(1000);

/**
 * It carries no cookie, so the backend sees a caller who has not signed in.
 */
const SOCKET_REQUEST =
  'GET /ws HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n' +
  'Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==\r\n\r\n';

const folder = createTemporaryFolder();
const staticDir = join(folder.path, 'page');
mkdirSync(join(staticDir, 'assets'), { recursive: true });
writeFileSync(join(staticDir, 'index.html'), PAGE);
writeFileSync(join(staticDir, 'assets/main-Ab3_x9-Z.js'), SCRIPT);
// The file lies beside `page`, and its name begins with the same letters: a check that compares
// path prefixes without a separator would let it out.
writeFileSync(join(folder.path, 'page-secret.txt'), 'classified');

const backend = await startScriptedBackend();
await setPassword(backend);
after(() => backend.stop().finally(folder.remove));

async function startFront(options?: Partial<WebHostOptions>) {
  const server = await startWebHost({ staticDir, port: 0, getBackendPort: () => backend.port, ...options });
  // The spread reads the getters once, so `url`, `networkUrl` and `lanIP` are fixed copies in what
  // the tests receive.
  return { ...server, [Symbol.asyncDispose]: server.stop };
}

/**
 * `Connection: close` makes the server end the connection after its answer, so a raw exchange
 * comes to an end without waiting for a time limit.
 */
const lastRequest = (path: string) => `GET ${path} HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n`;
const statusesOf = (answers: string) => [...answers.matchAll(/HTTP\/1\.1 (\d+)/g)].map(([, status]) => Number(status));

test('assets go out compressed and for good, and any other address gets the page, which is not kept', async () => {
  await using front = await startFront();
  const script = await fetch(`${front.url}/assets/main-Ab3_x9-Z.js`);
  assert.equal(await script.text(), SCRIPT);
  // `content-length` counts the compressed bytes, although `text()` has already unpacked them.
  assert.ok(Number(script.headers.get('content-length')) < 500);
  assert.match(script.headers.get('cache-control') ?? '', /immutable/);

  // Several of these just miss a route: `/api` lacks the slash or question mark, `/login?next=x`
  // goes on after the word, and `/ws/` has a slash too many.
  for (const path of ['/', '/settings/webui', '/assets/main-00000000.js', '/api', '/login?next=x', '/health', '/ws/']) {
    const answer = await fetch(front.url + path);
    assert.deepEqual([await answer.text(), answer.headers.get('cache-control')], [PAGE, 'no-cache'], path);
    assert.equal(answer.headers.get('x-frame-options'), 'DENY', 'a page on another port could show ours in a frame');
  }
});

test('no spelling of a path leaves the folder or passes the login', async () => {
  await using front = await startFront();
  for (const path of [
    '/../page-secret.txt',
    '/%2e%2e%2fpage-secret.txt',
    '/%252e%252e/page-secret.txt',
    '//..//page-secret.txt',
    '/assets/..%5c..%5cpage-secret.txt',
    '/a%00',
    '//api/providers',
  ]) {
    // `//api/providers` belongs here as well: with two slashes in front it does not match the
    // backend's addresses, so it gets the page and no data.
    assert.ok((await sendRaw(front.port, lastRequest(path))).endsWith(PAGE), path);
  }
  for (const path of [
    '/api/auth/status/../../providers',
    '/api/auth/%2e%2e/providers',
    '/api//providers',
    '/api?x=1',
  ]) {
    // These do begin like backend addresses and are passed on as written; the 401 is the backend's
    // own answer to the path it makes of them.
    assert.deepEqual(statusesOf(await sendRaw(front.port, lastRequest(path))), [401], path);
  }
  // The first line sends the whole connection straight to the backend, including the second
  // request behind it. Exactly one 401 shows that the second one got no answer of its own.
  const smuggled = `GET /ws HTTP/1.1\r\nHost: x\r\n\r\n${lastRequest('/api/providers')}`;
  assert.deepEqual(statusesOf(await sendRaw(front.port, smuggled)), [401]);
});

test('a call goes through with nothing added, and fails plainly without a backend', async () => {
  using echo = await startServer((call, response) => response.end(JSON.stringify(call.headers)));
  await using front = await startFront({ getBackendPort: () => echo.port });
  const answer = await sendRaw(front.port, lastRequest('/api/x').replace('Host', 'Cookie: a=b\r\nHost'));
  const seen = JSON.parse(answer.slice(answer.indexOf('{')));
  // The comparison is exact, so a forwarding header added by the proxy would fail it. `host` and
  // `connection` differ from what the client sent because they belong to the proxy's own
  // connection.
  assert.deepEqual(seen, { cookie: 'a=b', host: `127.0.0.1:${echo.port}`, connection: 'keep-alive' });
  // A file that an agent wrote must not run with the session of whoever opens it.
  assert.match(answer, /content-security-policy: sandbox/);
  // Nor be read by a page at another port, whose requests carry that session, too.
  assert.match(answer, /cross-origin-resource-policy: same-origin/);

  echo.stop();
  const failure = await fetch(`${front.url}/api/x`);
  assert.deepEqual([failure.status, await failure.json()], [502, { error: 'BACKEND_UNREACHABLE' }]);
  // A socket request is joined to the backend without the internal server, so when connecting
  // fails there is nobody to write a 502 and the client is just cut off.
  assert.equal(await sendRaw(front.port, lastRequest('/ws')), '');
  assert.equal(await (await fetch(front.url)).text(), PAGE);
});

test('whoever stalls or floods is cut off, and others are served meanwhile', async () => {
  await using front = await startFront({ patienceMs: 3_000 });
  const flood = `X-Filler: ${'x'.repeat(100_000)}\r\n\r\n`;
  // The cases stop at different stages: no byte, half a first line, 5,000 bytes without a line end
  // (over the 4,096 that are peeked at), unfinished or oversized headers for either target, and a
  // socket request without an upgrade.
  const stalled = [
    '',
    'GET /ws HT',
    'x'.repeat(5_000),
    ...['/', '/ws'].flatMap((path) => [`GET ${path} HTTP/1.1\r\nHost`, `GET ${path} HTTP/1.1\r\n${flood}`]),
    'GET /ws HTTP/1.1\r\nHost: x\r\n\r\n',
  ].map((bytes) => sendRaw(front.port, bytes));
  // At one byte every 200 ms the promised 9,999 bytes would take over half an hour, so these
  // connections are never idle and only a limit on the whole body ends them.
  const dripping = ['POST /login', 'POST /api/fs/upload', 'GET /', 'GET /ws'].map(async (line) => {
    const socket = connect(front.port, '127.0.0.1').on('error', () => {});
    socket.resume().write(`${line} HTTP/1.1\r\nHost: x\r\nContent-Length: 9999\r\n\r\n`);
    const timer = setInterval(() => socket.write(' '), 200);
    // There is no other way out: a connection that is not cut off would keep the test waiting.
    await new Promise((resolve) => socket.once('close', resolve));
    clearInterval(timer);
  });

  // Signing in while all those connections are still open shows that they hold up nobody else.
  await (await signIn(front.url)).call('GET', '/api/settings/client');
  for (const answer of await Promise.all(stalled)) assert.doesNotMatch(answer, /HTTP\/1\.1 [23]/);
  await Promise.all(dripping);
});

test('a stranger’s socket hears that a login is needed, and ends though he sends on', { timeout: 20_000 }, async () => {
  await using front = await startFront();
  const frameOfMegabyte = '\x82\xff\0\0\0\0\0\x0f\xff\xff\0\0\0\0';
  // The reason arrives just before the backend closes, so this also needs the client's side to be
  // flushed before it is destroyed.
  assert.match(await sendRaw(front.port, SOCKET_REQUEST + frameOfMegabyte), /auth-expired/);
});

test('requests that are sent ahead are answered in turn, and many of them end the connection', async () => {
  await using front = await startFront();
  const ahead = 'GET / HTTP/1.1\r\nHost: x\r\n\r\n';
  const few = await sendRaw(front.port, ahead.repeat(3) + lastRequest('/'));
  assert.deepEqual(statusesOf(few), [200, 200, 200, 200]);
  // Only an upper bound is checked: the connection has to end before all 60 are answered.
  assert.ok(statusesOf(await sendRaw(front.port, ahead.repeat(60))).length < 60);
});

test('a socket can be had on a connection that has served a page, as behind a proxy', async () => {
  await using front = await startFront();
  const socket = connect(front.port, '127.0.0.1').setEncoding('utf8');
  socket.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n');
  let received = '';
  for await (const piece of socket) {
    received += piece;
    // True once only, after the page has fully arrived; what the socket sends later is appended
    // behind it. The loop ends when the backend closes the socket of a caller without a login.
    if (!received.endsWith(PAGE)) continue;
    socket.write(SOCKET_REQUEST);
  }
  // The connection was given to the internal server by its first line, so the 101 has to come
  // through that server's upgrade handler.
  assert.deepEqual(statusesOf(received), [200, 101]);
});

test('a laptop that has changed its network tells its new address', async (t) => {
  // Started directly, since the copy made by `startFront` would keep the address from before the
  // move.
  const front = await startWebHost({ staticDir, port: 0, allowRemote: true, getBackendPort: () => backend.port });
  t.after(front.stop);
  moveToNetwork(t, '192.168.7.7');
  assert.equal(front.networkUrl, `http://192.168.7.7:${front.port}`);
});

test("a browser's socket follows a turn; a stop closes it and frees the port", async () => {
  await using front = await startFront();
  assert.deepEqual([front.url, front.networkUrl], [front.localUrl, undefined]);
  await assert.rejects(startFront({ port: front.port }), { code: 'EADDRINUSE' });
  using events = await (await signIn(front.url)).openSocket();
  await (await backend.openChat()).send('say hello');
  await events.waitForEvent('turn.completed');
  assert.match(JSON.stringify(events.received('message.stream')), /hello/);

  // `once` stands first so that it is listening before the stop begins; the close could otherwise
  // go by unseen.
  await Promise.all([once(events.socket, 'close'), front.stop()]);
  // Listening again on the same port proves that it is free. The first server is stopped once more
  // when the test ends, so `stop` has to bear a second call.
  await (await startFront({ port: front.port })).stop();
});
