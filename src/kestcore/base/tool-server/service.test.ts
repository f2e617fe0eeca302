import assert from 'node:assert/strict';
import { test } from 'node:test';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { startServer } from '../../../../test/support/site.ts';
import { toToolResult } from '../../../common/tool-result.ts';
import { RawAnswer } from '../http/route.ts';
import { createToolServer } from './service.ts';

test('an agent whose call waits for the user is answered at once, and hears that it goes on', async (t) => {
  const user = Promise.withResolvers<void>();
  const tools = createToolServer({
    id: 'tools',
    name: 'tools',
    path: '/tools',
    getPort: () => 0,
    async open() {
      const server = new McpServer({ name: 'tools', version: '1' });
      server.registerTool('ask', {}, () => user.promise.then(() => toToolResult({ answer: 'Yes' })));
      return server;
    },
  });
  const { transport } = tools.grant('somebody');
  assert.ok(transport.type === 'http');
  using server = await startServer(async (request, response) => {
    const url = new URL(request.url ?? '', 'http://localhost');
    const context = { caller: 'anonymous', signal: new AbortController().signal, request } as const;
    const answer = await tools.routes[0]?.run(context, url, {});
    if (answer instanceof RawAnswer) await answer.write(response);
  });

  t.mock.timers.enable({ apis: ['setInterval'] });
  const { body } = await fetch(`http://127.0.0.1:${server.port}/tools`, {
    method: 'POST',
    headers: {
      ...transport.headers,
      accept: 'application/json, text/event-stream',
      'content-type': 'application/json',
    },
    body: JSON.stringify({
      jsonrpc: '2.0',
      id: 1,
      method: 'tools/call',
      params: { name: 'ask', arguments: {}, _meta: { progressToken: 7 } },
    }),
  });
  assert.ok(body);
  const events = body.pipeThrough(new TextDecoderStream()).getReader();
  const readUntil = async (sign: RegExp) => {
    let text = '';
    while (!sign.test(text)) text += (await events.read()).value ?? assert.fail(`The answer ended after ${text}`);
  };
  t.mock.timers.tick(60_000);
  await readUntil(/"notifications\/progress".*"progressToken":7/);
  user.resolve();
  await readUntil(/"result".*Yes/);
});
