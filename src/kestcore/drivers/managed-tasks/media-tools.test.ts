/*
 * Runs the media tools against a real MCP client over a linked in-memory pair, with the gateway,
 * the artifacts and the user's question replaced by stubs. The time limit is an abort controller,
 * so the test decides when the patience ends.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js';
import { createMediaTools } from './media-tools.ts';

test('a picture that nobody confirms in time is not ordered, and its agent learns so before it gives up', async (t) => {
  const limit = new AbortController();
  // The server's 80-second wait becomes this signal, so nothing really waits.
  t.mock.method(AbortSignal, 'timeout', () => limit.signal);
  const calls: unknown[] = [];
  const parts = {
    artifacts: { list: () => [], deliver: () => Promise.reject(new Error('Nothing is there')) },
    sessions: {
      async askUser(_: string, __: unknown, withdrawn: AbortSignal) {
        // Put off by setImmediate, so that the listener below is in place before the abort comes.
        setImmediate(() => limit.abort());
        await once(withdrawn, 'abort');
        return false as const;
      },
    },
  };
  const callGateway = async (_: string, __: string, body: unknown) => {
    calls.push(Object(body).tool);
    return Object({ credits: 4 });
  };
  const server = createMediaTools(parts, callGateway, { conversationId: 'a chat', turnId: 'a turn' });
  const [near, far] = InMemoryTransport.createLinkedPair();
  const client = new Client({ name: 'test', version: '1' });
  await Promise.all([server.connect(near), client.connect(far)]);
  const answer = await client.callTool({ name: 'orvel_media_generate', arguments: { quote_id: 'q' } });
  assert.match(JSON.stringify(answer.content), /unanswered/);
  // The quote was looked up, but "generate" was never sent.
  assert.deepEqual(calls, ['review']);
  await client.close();
});
