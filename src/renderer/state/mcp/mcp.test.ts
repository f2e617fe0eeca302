/*
 * Checks the MCP helpers without a backend: which servers the catalogue keeps, where imported ones
 * are placed, how failures are worded and how many checks run at once. Only the last test replaces
 * a bridge call, and it keeps the server list in a local variable that the checks update.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as afterPendingWork } from 'node:timers/promises';
import { t } from '../../../../test/support/english.ts';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { McpServer } from '../../../common/records/mcp.ts';
import { dedupeMcpServers } from './catalog.ts';
import { createMcpConnectionTest } from './connection-check.ts';
import { getMcpErrorMessage } from './error-message.ts';
import { withImportedServers } from './working-list.ts';

function server(id: string, name = id, builtin = false): McpServer {
  const transport = { type: 'http' as const, url: 'https://a.test' };
  return { id, name, builtin, transport, enabled: true, original_json: '{}', created_at: 0, updated_at: 0 };
}
const ids = (servers: McpServer[]) => servers.map(({ id }) => id).join(' ');

test('the catalogue has each name once, and the media studio takes the place of the image server', () => {
  // `A` and ` a ` give the same key, so 2 is dropped. 3 has that name too but is built in, which
  // is a separate group. 4 and 5 have no name and are told apart by their ids.
  const servers = [server('1', 'A'), server('2', ' a '), server('3', 'a', true), server('4', ''), server('5', '')];
  const image = server('image', 'kestui-image-generation', true);
  assert.equal(ids(dedupeMcpServers([...servers, image])), '1 3 4 5 image');
  assert.equal(ids(dedupeMcpServers([image, server('studio', 'Orvel Rure Media Studio')])), 'studio');
});

test('imported servers replace their namesakes and stand before the built-in ones', () => {
  // `again` carries the name `b`, so it pushes out the old `b` although their ids differ.
  const imported = [server('new'), server('again', 'b')];
  assert.equal(
    ids(withImportedServers([server('a'), server('b'), server('ours', 'ours', true)], imported)),
    'new again ours a',
  );
  // Without a built-in server to stand before, the imported ones go to the end.
  assert.equal(ids(withImportedServers([server('a'), server('b')], imported)), 'a new again');
});

test('a failed check is told by its code', () => {
  // The cases cover values that are easily lost: an empty command gives way to the usual one, a
  // timeout of 0 is shown as it is, and details that are not a record count as none.
  for (const [failure, text] of [
    [
      { code: 'MCP_COMMAND_NOT_FOUND', details: { runtime: 'uv', command: '' } },
      /Command uvx was not found. Install uv/,
    ],
    [{ code: 'MCP_TIMEOUT', details: { timeout_seconds: 0 } }, /after 0s/],
    [{ code: 'MCP_TIMEOUT', details: [] }, /after 30s/],
    [
      {
        code: 'MCP_COMMAND_START_FAILED',
        error: 'Connection closed\nPlease provide a URL',
        details: { command: 'npx' },
      },
      /failed to start npx.*Please provide a URL$/s,
    ],
    [{ code: 'MCP_CONNECTION_FAILED', error: 'Proxy response (407)' }, /could not reach.*\(407\)$/s],
    [{ code: 'OTHER', error: 'Its own words' }, /^Its own words$/],
    [{}, /Last test failed/],
  ] as const) {
    assert.match(getMcpErrorMessage(t, failure), text);
  }
});

test('many servers are checked four at a time, and one that fails stops none', async ({ mock }) => {
  let [running, most] = [0, 0];
  mock.method(ipcBridge.mcpService.testMcpConnection, 'invoke', async ({ id }: McpServer) => {
    most = Math.max(most, ++running);
    // Each check stays open for a turn of the event loop, so the others can overlap with it.
    // Without this wait, `most` would never rise above 1.
    await afterPendingWork();
    running--;
    if (id === '0') throw new Error('Gone');
    return { success: id !== '1', needs_auth: id === '1' };
  });
  let servers = [...'0123456789'].map((id) => server(id));
  const message = { success: assert.fail, warning: assert.fail, error: assert.fail };
  const setServers = (change: (list: McpServer[]) => McpServer[]) => {
    servers = change(servers);
  };
  await createMcpConnectionTest({ setServers, message: Object(message), t }).handleTestMcpConnections(servers, {
    notify: false,
  });
  const statuses = servers.map(({ last_test_status }) => last_test_status);
  // Four is the default concurrency. Server 0 throws and becomes an error, server 1 wants a
  // sign-in and becomes disconnected, and the other eight connect.
  assert.deepEqual([most, ...statuses], [4, 'error', 'disconnected', ...Array(8).fill('connected')]);
});
