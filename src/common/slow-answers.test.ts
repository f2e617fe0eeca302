import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { allowSlowAnswers } from './slow-answers.ts';

test('fetch waits as long as it is told to, whatever it would do by itself', async (t) => {
  const server = createServer(() => {}).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.closeAllConnections());
  t.after(() => server.close());
  allowSlowAnswers(100);
  const address: AddressInfo | string | null = server.address();
  assert.ok(address && typeof address === 'object');
  await assert.rejects(fetch(`http://127.0.0.1:${address.port}`), ({ cause }: Error) =>
    /Headers Timeout/.test(String(cause)),
  );
});
