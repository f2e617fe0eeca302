import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { MCP_SERVER_PATH } from '../../../../test/support/mcp-server.ts';

const backend = await startTestBackend();
after(() => backend.stop());

const program = (command: string, ...args: string[]) => ({ type: 'stdio', command, args });

for (const { name, transport, expected } of [
  {
    name: 'a real server is started and its tools are listed',
    transport: program(process.execPath, MCP_SERVER_PATH),
    expected: { success: true, tools: [{ name: 'word' }, { name: 'fail' }] },
  },
  {
    name: 'a missing command is reported with what to install',
    transport: program('/no/such/uvx'),
    expected: { success: false, code: 'MCP_COMMAND_NOT_FOUND', details: { runtime: 'uv' } },
  },
  {
    name: 'a program that ends at once has failed to start',
    transport: program(process.execPath, '-e', ''),
    expected: { success: false, code: 'MCP_COMMAND_START_FAILED' },
  },
  {
    name: 'a server that answers 401 needs a sign-in',
    transport: { type: 'http', url: `${backend.url}/api/providers` },
    expected: { success: false, needs_auth: true },
  },
  {
    name: 'an address where nobody listens cannot be reached',
    transport: { type: 'http', url: 'http://127.0.0.1:2/mcp' },
    expected: { success: false, code: 'MCP_CONNECTION_FAILED' },
  },
]) {
  test(name, async () => {
    const answer = await backend.call('POST', '/api/mcp/test-connection', { id: 'new', name: 'new', transport });
    assert.partialDeepStrictEqual(answer, expected);
  });
}
