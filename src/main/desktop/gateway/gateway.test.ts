import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { type IncomingMessage, type OutgoingHttpHeaders, request } from 'node:http';
import { join } from 'node:path';
import { json, text } from 'node:stream/consumers';
import { test } from 'node:test';
import { WebSocket, WebSocketServer } from 'ws';
import { startTestDesktop } from '../../../../test/support/desktop.ts';
import { SITE_SECRET, startServer, startTestSite } from '../../../../test/support/site.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { CALLER_HEADER, HOST_SECRET_HEADER } from '../../../common/backend-protocol.ts';
import type { Site } from '../../../runtime/index.ts';

const asWindow = ({ origin, cookie }: Site) => ({
  host: new URL(origin).host,
  cookie: `other=1; ${cookie.name}=${cookie.value}`,
  'sec-fetch-site': 'same-origin',
});

function begin(site: Site, path: string, headers: OutgoingHttpHeaders = {}, method = 'GET') {
  const call = request({
    host: '127.0.0.1',
    port: site.port,
    path,
    method,
    headers: { ...asWindow(site), ...headers },
  });
  const answer = new Promise<IncomingMessage>((resolve, reject) => call.on('response', resolve).on('error', reject));
  return { call, answer };
}

function get(site: Site, path: string, headers?: OutgoingHttpHeaders) {
  const { call, answer } = begin(site, path, headers);
  call.end();
  return answer;
}

test('only the own window is answered', async () => {
  await using running = await startTestSite((_, response) => response.end());
  for (const [path, headers, status] of [
    ['/api/x', {}, 200],
    ['/', { 'sec-fetch-site': 'none' }, 200],
    ['/api/x', { 'sec-fetch-site': 'none' }, 403],
    ['/api/x', { 'sec-fetch-site': 'same-site' }, 403],
    ['/api/x', { 'sec-fetch-site': '' }, 403],
    ['/api/x', { origin: 'null' }, 403],
    ['/api/x', { host: 'rebound.example:13399' }, 403],
    ['/api/x', { cookie: `${running.site.cookie.name}=guess` }, 403],
    ['/', { cookie: '' }, 403],
  ] as const) {
    assert.equal((await get(running.site, path, headers)).statusCode, status, JSON.stringify([path, headers]));
  }
});

test('page files have their type and caching, and nothing outside their folder is served', async () => {
  await using running = await startTestSite();
  const { site, folder, pageFolder } = running;
  writeFileSync(join(pageFolder, 'assets/main-Ab3_x9-Z.js'), '1');
  writeFileSync(join(folder, 'page-secret.txt'), 'secret');

  const script = await get(site, '/assets/main-Ab3_x9-Z.js?v=1');
  assert.match(script.headers['content-type'] ?? '', /^text\/javascript/);
  assert.match(script.headers['cache-control'] ?? '', /immutable/);
  const { headers } = await get(site, '/');
  assert.equal(headers['cache-control'], 'no-cache');
  assert.equal((await get(site, '/', { 'if-none-match': headers.etag })).statusCode, 304);

  for (const path of [
    '/../page-secret.txt',
    '/%2e%2e%2fpage-secret.txt',
    '/assets',
    '/a%00',
    '/%zz',
    '/index.html/x',
  ]) {
    assert.equal((await get(site, path)).statusCode, 404, path);
  }
});

test('a call reaches the backend as a window, whatever the page claims to be', async () => {
  await using running = await startTestSite((call, response) => response.end(JSON.stringify([call.url, call.headers])));
  const claims = { [CALLER_HEADER]: 'host', [HOST_SECRET_HEADER]: 'x', 'x-kestui-internal': '1' };
  assert.deepEqual(await json(await get(running.site, '/api/a%2Fb?q=1+2', claims)), [
    '/api/a%2Fb?q=1+2',
    {
      [CALLER_HEADER]: 'window',
      [HOST_SECRET_HEADER]: SITE_SECRET,
      'sec-fetch-site': 'same-origin',
      host: `127.0.0.1:${running.backend.port}`,
      connection: 'keep-alive',
    },
  ]);
});

test('bodies stream both ways, and a window that gives up ends the call', async () => {
  let hasEnded = false;
  await using running = await startTestSite((call, response) => {
    call.pipe(response).once('close', () => {
      hasEnded = true;
    });
  });
  const { call, answer } = begin(running.site, '/api/echo', {}, 'POST');
  call.write('first piece');
  assert.equal(String(await once(await answer, 'data')), 'first piece');
  call.destroy();
  await waitFor('the backend to notice', () => hasEnded);
});

test('an upload that the backend refuses early still gets that answer', async () => {
  await using running = await startTestSite((_, response) => response.writeHead(413).end('too large'));
  const { call, answer } = begin(running.site, '/api/upload', {}, 'POST');
  await once(call.end(Buffer.alloc(40_000_000)), 'finish');
  assert.equal(await text(await answer), 'too large');
});

test('calls follow the backend to a new port, and fail plainly while there is none', async () => {
  await using running = await startTestSite((_, response) => response.write('half', () => response.destroy()));
  await assert.rejects(async () => text(await get(running.site, '/api/x')));

  running.backend.stop();
  for (const port of [running.backend.port, 0]) {
    running.route.backendPort = port;
    assert.partialDeepStrictEqual(await json(await get(running.site, '/api/x')), { code: 'BACKEND_UNAVAILABLE' });
  }
  using next = await startServer((_, response) => response.end('back'));
  running.route.backendPort = next.port;
  assert.equal(await text(await get(running.site, '/login')), 'back');
});

test('the socket is passed on for the own origin only, and ends with the backend', async () => {
  await using running = await startTestSite();
  new WebSocketServer({ server: running.backend.server }).on('connection', (socket, { headers }) => {
    socket.send(String(headers[HOST_SECRET_HEADER]));
    socket.on('message', () => socket.terminate());
  });
  const open = (origin: string) =>
    new WebSocket(`ws://127.0.0.1:${running.site.port}/ws`, { origin, headers: asWindow(running.site) });

  await assert.rejects(once(open('http://127.0.0.1:8080'), 'open'), /403/);
  const socket = open(running.site.origin);
  assert.equal(String((await once(socket, 'message'))[0]), SITE_SECRET);
  socket.send('die');
  await once(socket, 'close');
});

test("a file that an agent wrote runs without the window's rights", async () => {
  const attack = `<script>
    const attempt = (work) => new Promise((resolve) => resolve(work())).then(() => 'done', () => 'refused');
    Promise.all([
      attempt(() => localStorage.length),
      attempt(() => parent.document.title),
      attempt(() => __runtimePost('{}')),
      attempt(() => fetch('/api/private')),
      fetch('/api/private', { method: 'POST', mode: 'no-cors', credentials: 'include' }).then(() => 'sent', () => 'sent'),
    ]).then((results) => parent.postMessage(results, '*'));
  </script>`;
  const paths: unknown[] = [];
  await using running = await startTestDesktop({}, (call, response) => {
    paths.push(call.url);
    const isSvg = call.url?.endsWith('.svg');
    response.setHeader('content-type', isSvg ? 'image/svg+xml' : 'text/html');
    response.end(isSvg ? `<svg xmlns="http://www.w3.org/2000/svg">${attack}</svg>` : attack);
  });
  const { evaluate } = await running.openWindow();

  for (const path of ['/api/file.html', '/api/file.svg']) {
    const results = await evaluate(`new Promise((resolve) => {
      onmessage = (event) => resolve(event.data);
      document.body.append(Object.assign(document.createElement('iframe'), { src: '${path}' }));
    })`);
    assert.deepEqual(results, ['refused', 'refused', 'refused', 'refused', 'sent']);
  }
  assert.deepEqual(paths, ['/api/file.html', '/api/file.svg']);
});
