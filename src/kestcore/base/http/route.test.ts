/*
 * Sends a large JSON answer through a real HTTP server and checks that only a client that accepts
 * zstd gets it packed, and that both clients read the same items.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startServer } from '../../../../test/support/site.ts';
import { sendJson } from './route.ts';

test('a long answer travels packed to those who can unpack it, and arrives whole everywhere', async () => {
  // Each item takes at least 42 bytes in UTF-8, so the list exceeds 84,000 bytes and passes the
  // 65,536 from which packing starts.
  const items = Array.from({ length: 2_000 }, (_, index) => ({ id: `chat-${index}`, name: 'Überblick 概览' }));
  using server = await startServer((_request, response) => sendJson(response, 200, items));
  for (const [accepted, packing] of [
    ['gzip, deflate, br, zstd', 'zstd'],
    ['gzip, deflate', null],
  ] as const) {
    const response = await fetch(`http://127.0.0.1:${server.port}/`, { headers: { 'accept-encoding': accepted } });
    assert.equal(response.headers.get('content-encoding'), packing);
    assert.deepEqual(await response.json(), items);
  }
});
