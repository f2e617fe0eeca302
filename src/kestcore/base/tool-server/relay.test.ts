import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { json, text } from 'node:stream/consumers';
import { test } from 'node:test';

test('a text with a line separator in it, as Word copies it, passes whole in both directions', async (t) => {
  const server = createServer(async (request, response) => {
    const { id, params } = Object(await json(request));
    response.end(`event: message\ndata: ${JSON.stringify({ jsonrpc: '2.0', id, result: params })}\n\n`);
  }).listen(0, '127.0.0.1');
  t.after(() => server.close());
  await once(server, 'listening');
  const env = { ...process.env, TOOL_SERVER_URL: `http://127.0.0.1:${Object(server.address()).port}` };
  const relay = spawn(process.execPath, [`${import.meta.dirname}/relay.ts`], {
    env,
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  const params = { text: 'One\u2028two' };
  relay.stdin.end(`${JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'call', params })}\n`);
  assert.deepEqual(JSON.parse(await text(relay.stdout)), { jsonrpc: '2.0', id: 1, result: params });
});
