import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BUILTIN_IMAGE_GEN_NAME } from '../../../../common/builtin-mcp.ts';
import type { McpTransport } from '../../../../common/records/mcp.ts';
import { toProtocolServer } from './mcp-servers.ts';

test('the image server learns of the proxy also from an agent that passes none of its environment on', () => {
  process.env.https_proxy = 'http://proxy.invalid';
  const transport: McpTransport = { type: 'stdio', command: 'node', args: [], env: { KEY: 'own' } };
  const agent = { http: false, sse: false, stdio: true };
  const server = toProtocolServer({ id: 'a', name: BUILTIN_IMAGE_GEN_NAME, transport }, agent);
  assert.ok(server && 'env' in server);
  const variables = Object.fromEntries(server.env.map(({ name, value }) => [name, value]));
  assert.partialDeepStrictEqual(variables, { KEY: 'own', https_proxy: 'http://proxy.invalid' });
});
