import assert from 'node:assert/strict';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import type { McpServer } from '@agentclientprotocol/sdk/unstable';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { CallToolRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import { startTestEngine } from '../../../../../test/support/kestrix-engine.ts';
import { startServer } from '../../../../../test/support/site.ts';
import { createTemporaryFolder } from '../../../../../test/support/temporary-folder.ts';
import { fieldsOf } from '../../../../common/values.ts';
import { readMcpStatuses } from '../../../base/acp/kestrix-contract.ts';
import { startMcpServers } from './mcp.ts';

test('only the first session waits for a server that never answers', { timeout: 20_000 }, async () => {
  const silent = { name: 'silent', command: process.execPath, args: ['-e', 'setInterval(() => {}, 1000)'], env: [] };
  const start = (limitMs: number) => startMcpServers([silent], process.cwd(), () => {}, limitMs);
  for (const limitMs of [200, 60_000]) {
    const servers = await start(limitMs);
    assert.equal(servers.listStatuses()[0]?.reason, 'The server has not answered yet');
    await servers.stop();
  }
});

const field = (schema: object) => ({ type: 'object', properties: { field: schema } });
const ODD_SCHEMAS = {
  choice: { type: 'object', anyOf: [field({ const: 'a' }), { ...field({ const: 'b' }), required: ['field'] }] },
  reference: { $ref: '#/definitions/Input', definitions: { Input: field({ type: 'string' }) } },
  older: { $schema: 'http://json-schema.org/draft-04/schema#', ...field({ minimum: 0, exclusiveMinimum: true }) },
  list: field({ type: ['array', 'null'] }),
  pair: field({ type: 'array', items: [{ type: 'string' }, { type: 'number' }] }),
  unknown: field({ type: 'any', required: true }),
  empty: { type: 'object', properties: [] },
  absent: undefined,
  query: { type: 'object', properties: { $filter: { type: 'string' }, _filter: {} }, required: ['$filter'] },
  endless: { $ref: '#/definitions/Loop', definitions: { Loop: { $ref: '#/definitions/Loop' } } },
};

/** Says of its tools whatever it is given, which the library's own server would refuse. */
async function startOddServer(schemas: Record<string, unknown>, onCall = (_input: unknown) => {}) {
  return startServer(async (request, response) => {
    const server = new Server({ name: 'odd', version: '1' }, { capabilities: { tools: {} } });
    const tools = Object.entries(schemas).map(([name, inputSchema]) => ({ name, inputSchema }));
    server.setRequestHandler(z.object({ method: z.literal('tools/list') }), () => ({ tools }));
    server.setRequestHandler(CallToolRequestSchema, ({ params }) => {
      onCall(params.arguments);
      return { content: [{ type: 'text', text: JSON.stringify(params.arguments) }] };
    });
    const transport = new StreamableHTTPServerTransport({ enableJsonResponse: true });
    await server.connect(transport);
    await transport.handleRequest(request, response);
  });
}

for (const [protocol, model, isLimited] of [
  ['anthropic', 'claude-opus-5-5', false],
  ['gemini', 'gemini-3-pro', true],
  ['openai-responses', 'gpt-6.2-sol', true],
  ['openai-compatible', 'gpt-5.2', true],
] as const) {
  test(`${model} is told of oddly described tools as it takes them, and what it cannot get is named`, async () => {
    const folder = createTemporaryFolder();
    await using engine = await startTestEngine(folder.path);
    using odd = await startOddServer(ODD_SCHEMAS);
    using large = await startOddServer(
      Object.fromEntries(Array.from({ length: 150 }, (_, id) => [`t${id}`, field({})])),
    );
    const toServer = (name: string, { port }: typeof odd): McpServer => ({
      type: 'http',
      name,
      url: `http://127.0.0.1:${port}`,
      headers: [],
    });
    const session = await engine.open({
      protocol,
      model,
      mcpServers: [toServer('large', large), toServer('odd', odd)],
    });
    await session.set('mode', 'yolo');
    session.stub.reply({ toolCalls: [{ name: 'mcp__odd__query', input: { _filter_: 'a eq 1', _filter: 2 } }] });
    await session.prompt('Go on');

    const { body } = session.stub.requests.at(-1) ?? {};
    assert.deepEqual(
      session.stub.requests.map(({ fault }) => fault),
      [undefined, undefined],
    );
    assert.match(JSON.stringify(body), /\$filter[^:]*:[^:]*a eq 1/);
    for (const name of Object.keys(ODD_SCHEMAS)) {
      assert.equal(JSON.stringify(body).includes(`"mcp__odd__${name}"`), name !== 'endless', name);
    }
    const news = session.updates().flatMap(({ _meta }) => readMcpStatuses(_meta) ?? []);
    const reasonOf = (server: string) =>
      [...(readMcpStatuses(session._meta) ?? []), ...news].findLast(({ name }) => name === server)?.reason ?? '';
    assert.match(reasonOf('odd'), /: endless$/);
    assert.equal(/128 tools in all.*t149|128 tools in all.* more$/.test(reasonOf('large')), isLimited);
    await engine.stop();
    folder.remove();
  });
}

test('a tool that fails with a number like an HTTP status has run once, and its server stays up', async () => {
  using folder = createTemporaryFolder();
  await using engine = await startTestEngine(folder.path);
  const codes: unknown[] = [];
  using web = await startOddServer({ invite: field({ type: 'number' }) }, (input) => {
    const code = fieldsOf(input).field;
    codes.push(code);
    throw Object.assign(new Error('The guest has no address'), { code });
  });
  const session = await engine.open({
    mcpServers: [{ type: 'http', name: 'web', url: `http://127.0.0.1:${web.port}`, headers: [] }],
  });
  const calls = [400, 401, 404].map((code) => ({ name: 'mcp__web__invite', input: { field: code } }));
  assert.deepEqual(
    await session.call(...calls),
    [400, 401, 404].map((code) => `MCP error ${code}: The guest has no address`),
  );
  assert.deepEqual(codes, [400, 401, 404]);
  assert.doesNotMatch(JSON.stringify(session.updates()), /"name":"web","status":"failed"/);
});

test('a call that a server refuses over HTTP is made anew where it has lost the session, not where it has answered', async () => {
  using folder = createTemporaryFolder();
  await using engine = await startTestEngine(folder.path);
  const results: Record<string, object> = {
    initialize: {
      protocolVersion: '2025-06-18',
      capabilities: { tools: {} },
      serverInfo: { name: 'web', version: '1' },
    },
    'tools/list': { tools: [{ name: 'invite', inputSchema: { type: 'object' } }] },
    'tools/call': { content: [{ type: 'text', text: 'Invited' }] },
  };
  const error = { code: 1, message: 'Not found' };
  for (const { status, refuse, isSessionless, expected } of [
    { status: 400, refuse: (id: unknown) => ({ id, error }), expected: ['HTTP 400', 'Invited', 2] },
    { status: 404, refuse: (id: unknown) => ({ id, error }), expected: ['HTTP 404', 'Invited', 2] },
    { status: 404, refuse: () => ({ id: null, error }), expected: ['Invited', 'Invited', 3] },
    { status: 404, refuse: () => ({ id: 'server-error', error }), expected: ['Invited', 'Invited', 3] },
    { status: 404, refuse: () => undefined, expected: ['Invited', 'Invited', 3] },
    {
      status: 404,
      refuse: () => ({ detail: 'No such guest' }),
      isSessionless: true,
      expected: ['HTTP 404', 'Invited', 2],
    },
  ]) {
    let callCount = 0;
    using web = await startServer(async (request, response) => {
      if (request.method !== 'POST') return response.writeHead(405).end();
      const { id, method } = fieldsOf(await json(request));
      if (id === undefined) return response.writeHead(202).end();
      if (method === 'tools/call') callCount += 1;
      const isRefused = method === 'tools/call' && callCount === 1;
      const answer = isRefused ? refuse(id) : { id, result: results[String(method)] };
      if (!isSessionless) response.setHeader('mcp-session-id', 'one');
      response.writeHead(isRefused ? status : 200, { 'content-type': 'application/json' });
      response.end(answer && JSON.stringify({ jsonrpc: '2.0', ...answer }));
    });
    const url = `http://127.0.0.1:${web.port}`;
    const session = await engine.open({ mcpServers: [{ type: 'http', name: 'web', url, headers: [] }] });
    const call = { name: 'mcp__web__invite', input: {} };
    const told = await session.call(call, call);
    assert.deepEqual([...told.map((text) => /HTTP \d+|Invited/.exec(text)?.[0]), callCount], expected);
  }
});

/** Gives events ids, with which the client asks for the rest of a stream that broke off. */
const EVENT_STORE = { storeEvent: async () => crypto.randomUUID(), replayEventsAfter: async () => '' };

for (const [name, type, eventStore] of [
  ['a stream', 'http', undefined],
  ['a stream that could be taken up again', 'http', EVENT_STORE],
  ['the older transport', 'sse', undefined],
] as const) {
  test(`a call over ${name} ends when its server goes away, and is not repeated`, { timeout: 60_000 }, async () => {
    using folder = createTemporaryFolder();
    await using engine = await startTestEngine(folder.path);
    let callCount = 0;
    let older: SSEServerTransport | undefined;
    using web = await startServer(async (request, response) => {
      if (callCount > 0) return response.writeHead(404).end();
      if (older) return older.handlePostMessage(request, response);
      const server = new Server({ name: 'web', version: '1' }, { capabilities: { tools: {} } });
      const tools = [{ name: 'wait', inputSchema: { type: 'object' } }];
      server.setRequestHandler(z.object({ method: z.literal('tools/list') }), () => ({ tools }));
      server.setRequestHandler(CallToolRequestSchema, () => {
        callCount += 1;
        setTimeout(() => web.server.closeAllConnections(), 100);
        return new Promise(() => {});
      });
      if (type === 'sse') {
        older = new SSEServerTransport('/', response);
        return server.connect(older);
      }
      const transport = new StreamableHTTPServerTransport({ eventStore });
      await server.connect(transport);
      await transport.handleRequest(request, response);
    });
    const url = `http://127.0.0.1:${web.port}`;
    const session = await engine.open({ mcpServers: [{ type, name: 'web', url, headers: [] }] });
    const [result] = await session.call({ name: 'mcp__web__wait', input: {} });
    assert.match(result ?? '', /^MCP error -32000: (Connection closed|The connection broke off)/);
    assert.equal(callCount, 1);
  });
}
