/*
 * Tests connections against real processes and addresses instead of mocks. The first three tests
 * call testConnection directly, since they set a timeout of one second and look at processes or
 * files, while the table at the end goes through the backend's endpoint. In the two tests with a
 * second try, the first call has to time out before the next begins, because what it leaves behind
 * is what the second try meets.
 */
import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createLongCommand } from '../../../../test/support/chat.ts';
import { MCP_SERVER_PATH } from '../../../../test/support/mcp-server.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { testConnection } from './connection-test.ts';

/**
 * One backend serves the whole table, and also plays the server that answers 401.
 */
const backend = await startTestBackend();
after(() => backend.stop());

const program = (command: string, ...args: string[]) => ({ type: 'stdio', command, args });
/**
 * Replies with the same message to whatever arrives on its input. The id is fixed at 0, the number
 * that the library gives its first request, so the reply counts as the answer to initialize.
 */
const answering = (fields: string) =>
  program(
    process.execPath,
    '-e',
    `process.stdin.on('data', () => console.log('%j', { jsonrpc: '2.0', id: 0, ${fields} }))`,
  );

test('a server that sleeps runs out of time, and nothing that it started is left', async () => {
  const { line, isRunning } = createLongCommand();
  // The trailing true keeps sh alive as a parent, where many shells would otherwise turn into
  // their last command. The long command is thus a process below sh, which ending sh alone would
  // not stop.
  const transport = { type: 'stdio' as const, command: 'sh', args: ['-c', `${line}; true`], env: {} };
  // Not awaited yet, so that the child can be seen running before the one second is over.
  const testing = testConnection(transport, new AbortController().signal, 1);
  await waitFor('its child', isRunning);
  assert.partialDeepStrictEqual(await testing, { code: 'MCP_TIMEOUT', details: { timeout_seconds: 1 } });
  await waitFor('its child to end', () => !isRunning());
});

test('an installation that has begun is left to finish, and the next try waits for it', async () => {
  using folder = createTemporaryFolder();
  const npx = join(folder.path, 'npx');
  const [begun, done] = [join(folder.path, 'begun'), join(folder.path, 'done')];
  // Like the real one, this npx takes what lies there for whole.
  const server = `exec '${process.execPath}' '${MCP_SERVER_PATH}'`;
  // The first run marks begun, sleeps two seconds and marks done; a later run finds begun and goes
  // straight to the server. With a limit of one second the first try gives up halfway through the
  // sleep.
  writeFileSync(npx, `#!/bin/sh\n[ -e '${begun}' ] || { touch '${begun}'; sleep 2; touch '${done}'; }\n${server}`, {
    mode: 0o755,
  });
  const transport = { type: 'stdio' as const, command: npx, args: [], env: {} };
  const never = new AbortController().signal;
  assert.partialDeepStrictEqual(await testConnection(transport, never, 1), { code: 'MCP_TIMEOUT' });
  assert.partialDeepStrictEqual(await testConnection(transport, never), { success: true });
  // Exists only if the first run was not ended at its timeout and the second try did not overtake
  // it, which would have brought an answer about a second too early.
  assert.ok(existsSync(done));
});

test('a server that a wrong variable keeps silent does not hold up the next try with the right one', async () => {
  using folder = createTemporaryFolder();
  const command = join(folder.path, 'npx');
  const server = `exec '${process.execPath}' '${MCP_SERVER_PATH}'`;
  // A wrong value sleeps for 60 seconds, longer than the default limit of 30, so the second try
  // would time out if it waited for the first.
  writeFileSync(command, `#!/bin/sh\n[ "$DATABASE" = right ] || exec sleep 60\n${server}`, { mode: 0o755 });
  const never = new AbortController().signal;
  const transport = { type: 'stdio' as const, command, args: [], env: { DATABASE: 'wrong' } };
  assert.partialDeepStrictEqual(await testConnection(transport, never, 1), { code: 'MCP_TIMEOUT' });
  const corrected = { ...transport, env: { DATABASE: 'right' } };
  assert.partialDeepStrictEqual(await testConnection(corrected, never), { success: true });
});

// The local failures arise at different moments. A missing file (ENOENT) and one without the right
// to run (EACCES) fail before a process exists, while the empty program starts, exits and closes
// the connection. The code -32603 is sent by the server itself and so counts as its refusal. Port
// 2 on loopback plays an address without a listener, once for each web transport.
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
    name: 'a file that may not be run is reported as such',
    transport: program(MCP_SERVER_PATH),
    expected: { code: 'MCP_COMMAND_PERMISSION_DENIED' },
  },
  {
    name: 'a refusal names the request that was refused',
    transport: answering('error: { code: -32603, message: "No" }'),
    expected: { code: 'MCP_RPC_ERROR', details: { method: 'initialize' } },
  },
  {
    name: 'an answer that is no handshake is a fault of the protocol',
    transport: answering('result: {}'),
    expected: { code: 'MCP_PROTOCOL_ERROR' },
  },
  {
    name: 'a server that lists empty pages without end is soon left alone',
    transport: program(
      process.execPath,
      '-e',
      `require('node:readline').createInterface(process.stdin).on('line', (line) => {
        const { id, method, params } = JSON.parse(line);
        const hello = { protocolVersion: params?.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: '', version: '' } };
        const result = method === 'initialize' ? hello : { tools: [], nextCursor: 'more' };
        if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
      })`,
    ),
    expected: { success: false, error: 'The server lists tools without end' },
  },
  {
    name: 'an event stream that nobody serves cannot be reached',
    transport: { type: 'sse', url: 'http://127.0.0.1:2/sse' },
    expected: { code: 'MCP_CONNECTION_FAILED' },
  },
  {
    name: 'a server that answers 401 needs a sign-in',
    transport: { type: 'http', url: `${backend.url}/api/providers` },
    expected: { success: false, needs_auth: true },
  },
  {
    name: 'an address where nobody listens cannot be reached',
    transport: { type: 'http', url: 'http://127.0.0.1:2/mcp' },
    expected: { success: false, code: 'MCP_CONNECTION_FAILED', error: 'connect ECONNREFUSED 127.0.0.1:2' },
  },
]) {
  test(name, async () => {
    const answer = await backend.call('POST', '/api/mcp/test-connection', { id: 'new', name: 'new', transport });
    assert.partialDeepStrictEqual(answer, expected);
  });
}
