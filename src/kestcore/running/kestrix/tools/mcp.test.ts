import assert from 'node:assert/strict';
import { test } from 'node:test';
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
