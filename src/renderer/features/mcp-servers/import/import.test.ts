import assert from 'node:assert/strict';
import { test } from 'node:test';
import { t } from '../../../../../test/support/english.ts';
import type { AgentMcpServerEntry, McpServer } from '../../../../common/records/mcp.ts';
import { splitMcpCommandLine } from './command-line.ts';
import { describeDetected, splitDetected } from './detected-servers.ts';
import { readServerDrafts } from './parse-json.ts';

const read = (value: unknown, edited?: McpServer) => readServerDrafts(JSON.stringify(value), edited);
const url = 'https://a.test/mcp';

test('every form that documentation uses gives its transport', () => {
  const npx = { type: 'stdio', command: 'npx', args: ['-y'], env: {} };
  for (const [value, transport] of [
    [{ mcpServers: { a: { command: 'npx -y' } } }, npx],
    [
      [{ name: 'a', command: 'npx', args: '-y', env: { PORT: 1, DEBUG: true, KEY: 'x' } }],
      { ...npx, env: { PORT: '1', DEBUG: 'true', KEY: 'x' } },
    ],
    [{ inputs: [], servers: { a: { type: 'stdio', command: 'npx', args: ['-y'] } } }, npx],
    [{ a: { command: 'npx', args: ['--port', 3000] } }, { ...npx, args: ['--port', '3000'] }],
    [{ a: { command: 'npx', args: ['-y'], env: null } }, npx],
    [{ a: { url, headers: null } }, { type: 'http', url, headers: undefined }],
    [{ a: { transport: { type: 'stdio', command: 'npx', args: ['-y'] } } }, npx],
    [{ a: { type: 'streamable_http', url, headers: { A: 'b' } } }, { type: 'http', url, headers: { A: 'b' } }],
    [{ mcpServers: [{ name: 'a', transport: 'sse', url }] }, { type: 'sse', url, headers: undefined }],
    [{ a: { transport: {}, url: `${url}/sse` } }, { type: 'sse', url: `${url}/sse`, headers: undefined }],
  ]) {
    const drafts = read(value);
    assert.deepEqual(Array.isArray(drafts) && drafts.map((draft) => draft.transport), [transport]);
  }
});

test('one fault anywhere refuses the whole text, and names its server', () => {
  for (const [value, key, server] of [
    [{}, 'Format'],
    [{ mcpServers: [] }, 'Format'],
    ['text', 'Format'],
    [[{ name: ' ', url }], 'Format'],
    [{ a: { url }, b: { command: 'x', args: 1 } }, 'Format', 'b'],
    [{ a: { command: 'x', env: { KEY: ['x'] } } }, 'Format', 'a'],
    [{ a: { url, headers: { Authorization: null } } }, 'Format', 'a'],
    [{ mcpServers: { a: { url }, b: url } }, 'Format', 'b'],
    [{ command: 'npx', args: [] }, 'BareServer'],
    [{ a: { type: 'stdio', url } }, 'StdioCommandRequired', 'a'],
    [{ a: { url }, b: { httpUrl: url } }, 'UrlRequired', 'b'],
  ]) {
    const refusal = { errorKey: `settings.mcpJson${key}Error`, ...(server && { server }) };
    assert.deepEqual(read(value), refusal, JSON.stringify(value));
  }
});

test("no server's text holds another's secrets, and an edited one keeps its name and switch", () => {
  const both = { a: { url, headers: { Key: 'of a' } }, b: { url } };
  const original_json = JSON.stringify({ mcpServers: { b: { url } } }, null, 2);
  assert.partialDeepStrictEqual(read(both), [{ name: 'a' }, { name: 'b', original_json }]);
  const transport = { type: 'http' as const, url };
  const edited = {
    id: '1',
    name: 'a',
    enabled: false,
    transport,
    original_json,
    builtin: false,
    created_at: 0,
    updated_at: 0,
  };
  assert.partialDeepStrictEqual(read({ a: { url } }, edited), [{ enabled: false }]);
  for (const value of [both, { b: { url } }])
    assert.deepEqual(read(value, edited), { errorKey: 'settings.mcpEditNameLocked' });
});

test('a command in one line is split as a shell would, and paths of Windows stay whole', () => {
  for (const [line, ...words] of [
    [`uv run 'my file.py' ""`, 'uv', 'run', 'my file.py'],
    [String.raw`node C:\srv\a.js "C:\My Files\b"`, 'node', String.raw`C:\srv\a.js`, String.raw`C:\My Files\b`],
    [String.raw`npx a\ b \"c "open end`, 'npx', 'a b', '"c', 'open end'],
    ['/opt/My Tools/server --fast', '/opt/My Tools/server --fast'],
  ]) {
    const { command, args } = splitMcpCommandLine(line ?? '');
    assert.deepEqual([command, ...args], words);
  }
});

test("an agent's server is imported when it works and its name is new, and the others say why not", () => {
  const entry = (name: string, importable: boolean, import_skip_reason?: string): AgentMcpServerEntry => ({
    name,
    importable,
    import_skip_reason,
    enabled: true,
    transport: { type: 'http', url },
  });
  const entries = [
    entry('old', true),
    entry('a', false, '✓ Connected'),
    entry('b', false, '✗ Failed to connect'),
    entry('c', false, '! Odd'),
  ];
  assert.deepEqual(splitDetected(entries, ['Old']).toImport, [entries[1]]);
  assert.deepEqual(
    entries
      .map((each) => describeDetected(each, { existingNames: ['Old'] }, t))
      .map(({ label, reason }) => reason ?? label),
    ['Already imported', 'Will import', 'Unavailable in the CLI right now', 'Odd'],
  );
});
