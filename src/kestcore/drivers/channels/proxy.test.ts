/*
 * These tests check that the backend's outgoing connections go through the proxy named in
 * https_proxy. A local server plays the proxy and turns down CONNECT requests, so nothing outside
 * is reached: the first tests look at which host a chat plugin asked to be tunnelled to, the last
 * at how the refusal is worded for the user.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { PROTOCOLS } from '../../../../test/support/chat-platforms/protocols.ts';
import { SECRET, startStandIn } from '../../../../test/support/chat-platforms/stand-in.ts';
import { startServer } from '../../../../test/support/site.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';

for (const plugin_id of ['slack', 'discord', 'lark', 'dingtalk'] as const) {
  test(`${plugin_id}: the socket is opened through the system's proxy`, async () => {
    const asked: string[] = [];
    using proxy = await startServer();
    proxy.server.on('connect', (request, socket) => {
      asked.push(String(request.url));
      // Noting the target is enough for the test, so the tunnel is refused and no socket comes
      // about.
      socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    });
    const protocol = PROTOCOLS[plugin_id];
    using standIn = await startStandIn(plugin_id, {
      ...protocol,
      answer: (request, stage) => protocol.answer(request, { ...stage, socketUrl: 'wss://sockets.invalid/' }),
    });
    const env = { ...standIn.env, https_proxy: `http://127.0.0.1:${proxy.port}`, no_proxy: 'none.invalid' };
    await using backend = await startTestBackend({ env });

    const config = { credentials: protocol.toCredentials(SECRET) };
    // The answer waits for a socket that never opens.
    backend.call('POST', '/api/channel/plugins/enable', { plugin_id, config }).catch(() => {});
    // A wss address without a port means 443, so the CONNECT target reads sockets.invalid:443.
    await waitFor('the tunnel', () => asked.includes('sockets.invalid:443'));
  });
}

test('telegram: a proxy that refuses the password is named', async () => {
  using proxy = await startServer();
  proxy.server.on('connect', (_, socket) => socket.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n'));
  const env = { KESTCORE_TELEGRAM_API_URL: 'https://bots.invalid', https_proxy: `http://127.0.0.1:${proxy.port}` };
  await using backend = await startTestBackend({ env });
  const form = { plugin_id: 'telegram', token: SECRET };
  const { error } = await backend.call<{ error: string }>('POST', '/api/channel/plugins/test', form);
  assert.match(error, /cannot be reached: .*407/);
});
