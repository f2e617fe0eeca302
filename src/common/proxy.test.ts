import assert from 'node:assert/strict';
import { connect } from 'node:net';
import { join } from 'node:path';
import { pipeline } from 'node:stream';
import { after, test } from 'node:test';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { startHost } from '../../test/support/application.ts';
import { startTestBackend } from '../../test/support/backend.ts';
import { startCollector } from '../../test/support/collector.ts';
import { startTestEngine } from '../../test/support/kestrix-engine.ts';
import { startServer } from '../../test/support/site.ts';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { waitFor } from '../../test/support/wait-for.ts';
import { honourProxyVariables } from './proxy.ts';

const LOOPBACK = 'localhost,127.0.0.1,::1,[::1]';

test('the variables are read as other tools read them, and loopback is always left out', () => {
  for (const [env, expected] of [
    [{}, undefined],
    [{ ALL_PROXY: 'socks5://a:1' }, undefined],
    [{ HTTP_PROXY: 'a:1', NO_PROXY: '.lan, b' }, ['http://a:1/', 'http://a:1/', `.lan,b,${LOOPBACK}`]],
    [{ HTTP_PROXY: 'http://me:50%@a:1/x' }, ['http://me:50%25@a:1/', 'http://me:50%25@a:1/', LOOPBACK]],
    [{ HTTP_PROXY: 'O\\me:p@#/%20@a:1' }, Array(2).fill('http://O%5Cme:p%40%23%2F%20@a:1/').concat(LOOPBACK)],
    [{ https_proxy: 'http://b:2', ALL_PROXY: 'http://a:1', no_proxy: '*' }, ['http://a:1/', 'http://b:2/', '*']],
  ] as const) {
    let given: unknown;
    const setGlobalProxyFromEnv = (variables: object) => (given = Object.values(variables));
    honourProxyVariables({ env: { ...env }, getBuiltinModule: () => ({ setGlobalProxyFromEnv }) });
    assert.deepEqual(given, expected);
  }
});

test('the engine, the backend, the image server and the host reach other machines through the proxy, and this one directly', async () => {
  const asked: string[] = [];
  let targetPort = 0;
  const proxy = await startServer();
  after(proxy.stop);
  proxy.server.on('connect', (request, socket) => {
    asked.push(String(request.url));
    if (request.url === 'refused.invalid:443') return socket.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n');
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    pipeline(socket, connect(targetPort, '127.0.0.1'), socket, () => {});
  });
  const address = `http://127.0.0.1:${proxy.port}`;
  Object.assign(process.env, { http_proxy: address, https_proxy: address, no_proxy: '', NO_PROXY: '' });

  using folder = createTemporaryFolder();
  const engine = await startTestEngine(folder.path);
  try {
    const session = await engine.open();
    targetPort = Number(new URL(session.stub.baseUrl).port);
    session.stub.reply({ text: ['Direct'] }, { text: ['Through'] });
    await session.prompt('Hi');
    assert.equal(asked.length, 0);
    session.model.baseUrl = session.stub.baseUrl.replace(/127\.0\.0\.1:\d+/, 'models.invalid');
    assert.equal((await session.prompt('Hi')).stopReason, 'end_turn');
  } finally {
    await engine.stop();
  }

  await using backend = await startTestBackend();
  const transport = { type: 'http', url: 'http://tools.invalid/mcp' };
  await backend.call('POST', '/api/mcp/test-connection', { id: 'a', name: 'a', transport });
  const form = { base_url: 'https://refused.invalid/v1', api_key: 'key' };
  const { error } = await backend.call<{ error: string }>('POST', '/api/providers/detect-protocol', form);
  assert.match(error, /Proxy response \(407\)/);

  const images = new Client({ name: 'test', version: '1' });
  const server = join(import.meta.dirname, '../main/services/builtin-mcp/builtin-mcp-image-gen.ts');
  const variables = { KESTUI_IMAGE_BASE_URL: 'https://images.invalid/v1', KESTUI_IMAGE_MODEL: 'any' };
  const launch = { command: process.execPath, args: [server], env: { https_proxy: address, ...variables } };
  await images.connect(new StdioClientTransport(launch));
  await images.callTool({ name: 'generate_image', arguments: { prompt: 'A cat' } });
  await images.close();

  // A host without a window ends after a failed start, but not before its report is out.
  using collector = await startCollector();
  targetPort = collector.port;
  const env = { ORVEL_REZU_SENTRY_DSN: 'http://key@reports.invalid/1', KESTCORE_BINARY: `${folder.path}/missing` };
  await using host = startHost({ args: ['--resetpass'], env });
  assert.equal(await host.exited, 1);
  await waitFor('the report', () => collector.events.length === 1);
  assert.deepEqual(
    [...new Set(asked)],
    ['models.invalid:80', 'tools.invalid:80', 'refused.invalid:443', 'images.invalid:443', 'reports.invalid:80'],
  );
});
