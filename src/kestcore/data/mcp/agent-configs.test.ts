/*
 * Runs a backend against a temporary folder that holds the settings of both tools, and follows the
 * secrets through it. The first listing shows masks. The importable entries are posted back with
 * those masks, and the host's own list then shows the real values, filled in from the files. At
 * the end one file is broken and the listing is read again. The expected objects are partial, so
 * they name only the fields that matter here.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import type { AgentMcpConfig } from '../../../common/records/mcp.ts';
import { SECRET_MASK } from '../../../common/secret-mask.ts';

test('the servers of Claude and Codex are read from their files, and imported with keys that no window sees', async () => {
  using home = createTemporaryFolder();
  // The escaped dollar sign writes the placeholder itself into the file, to be filled from the
  // environment when the file is read. The type ws is unknown to the transport schema, so odd is
  // listed but cannot be imported.
  const mcpServers = { files: { command: 'npx', env: { KEY: `\${TOKEN}` } }, odd: { type: 'ws', url: 'ws://a' } };
  const unset = { command: 'npx', env: { KEY: `\${NOT_SET_ANYWHERE}` } };
  // What Claude's own command adds belongs to the project in which it was called.
  const projects = {
    '/a': { mcpServers: { local: { command: 'npx' }, Files: { command: 'other' } } },
    '/b': { allowedTools: [], mcpServers: { local: { command: 'second' }, unset } },
  };
  writeFiles(home.path, {
    '.claude.json': JSON.stringify({ mcpServers, projects }),
    'plugins/installed_plugins.json': JSON.stringify({ plugins: { p: [{ installPath: join(home.path, 'p') }] } }),
    'p/.mcp.json': '{ "plugged": { "command": "x" } }',
    'config.toml': `[mcp_servers]
      docs = { url = "https://docs.test/mcp", bearer_token_env_var = "TOKEN" }
      off = { command = "x", enabled = false }
      locked = { url = "https://locked.test", bearer_token_env_var = "NOT_SET_ANYWHERE" }`,
  });
  // Both variables name one folder, so the files of both tools lie side by side in it.
  // NOT_SET_ANYWHERE gets no value, which is what blocks unset and locked.
  const env = { CLAUDE_CONFIG_DIR: home.path, CODEX_HOME: home.path, TOKEN: 'abc' };
  await using backend = await startTestBackend({ env });
  const claude = [
    { name: 'files', importable: true, transport: { type: 'stdio', command: 'npx', env: { KEY: SECRET_MASK } } },
    { name: 'odd', importable: false },
    { name: 'local', importable: true, transport: { type: 'stdio', command: 'npx' } },
    { name: 'unset', import_skip_reason: 'Needs authentication' },
    { name: 'plugged', import_skip_reason: 'Plugin-managed MCP' },
  ];
  const codex = [
    { name: 'docs', importable: true, transport: { type: 'http', headers: { Authorization: SECRET_MASK } } },
    { name: 'off', importable: false, import_skip_reason: 'Disabled' },
    { name: 'locked', import_skip_reason: 'Needs authentication' },
  ];
  const read = () => backend.call<AgentMcpConfig[]>('GET', '/api/mcp/agent-configs');
  const found = await read();
  assert.partialDeepStrictEqual(found, [{ servers: claude }, { servers: codex }]);

  // Leaves files, local and docs, still with masks in place of their keys.
  const servers = found.flatMap((config) => config.servers.filter(({ importable }) => importable));
  await backend.call('POST', '/api/mcp/servers/import', { servers });
  assert.partialDeepStrictEqual(await backend.asHost.call('GET', '/api/mcp/servers'), [
    { name: 'files', transport: { env: { KEY: 'abc' } } },
    { name: 'local' },
    { name: 'docs', transport: { headers: { Authorization: 'Bearer abc' } } },
  ]);

  // One tool's broken file spares the other.
  writeFiles(home.path, { '.claude.json': '{' });
  assert.partialDeepStrictEqual(await read(), [{ source: 'claude' }, { servers: codex }]);
});
