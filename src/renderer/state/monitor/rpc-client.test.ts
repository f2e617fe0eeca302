/*
 * Runs the client against a scripted topic, which delivers frames and reconnects on demand. A
 * table covers the ways in which a sent request can be rejected; the last test covers one that is
 * never sent and frames that must change nothing.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { createScriptedTopic } from '../../../../test/support/scripted-topic.ts';
import type { FsMonitorProtocol } from '../../../common/records/explorer.ts';
import { MonitorRpcClient } from './rpc-client.ts';

mock.method(console, 'debug', () => {});

function setUp() {
  const topic = createScriptedTopic();
  const heard: string[] = [];
  const client = new MonitorRpcClient<FsMonitorProtocol>(topic.transport, ({ method }) => heard.push(method));
  return { topic, client, heard };
}

/**
 * Each case gets a new client from setUp, whose first request has id 1, so the frames and
 * abandon(1) name that id.
 */
const ENDS: [string, (parts: ReturnType<typeof setUp>) => unknown, object][] = [
  [
    'a refusal',
    ({ topic }) => topic.deliver({ id: 1, error: { code: -32052, message: 'No' } }),
    { code: -32052, message: 'No', transport: false },
  ],
  ['an answer without a result', ({ topic }) => topic.deliver({ id: 1 }), { code: -3, transport: true }],
  ['a new connection', ({ topic }) => topic.reconnect(), { code: -2, transport: true }],
  ['giving up', ({ client }) => client.abandon(1), { code: -4 }],
  ['disposal', ({ client }) => client.dispose(), { code: -1, message: 'monitor client disposed' }],
];
for (const [name, end, expected] of ENDS) {
  test(`${name} rejects the request that waits`, async () => {
    const parts = setUp();
    // The order matters: the request is sent and its rejection awaited before end runs.
    await Promise.all([assert.rejects(parts.client.request('fs/subscribe', { targets: [] }), expected), end(parts)]);
  });
}

test('a request that cannot leave fails at once and uses up its id; rubbish disturbs nothing', async () => {
  const { topic, client, heard } = setUp();
  topic.isOpen = false;
  await assert.rejects(client.request('fs/subscribe', { targets: [] }), { code: -1, transport: true });
  topic.isOpen = true;
  const { id, result } = client.requestWithId('fs/subscribe', { targets: [] });
  // Id 1 went to the failed request, so 'late' finds nobody. The frame with a method is a notice
  // although it carries the id, and the null result still answers request 2.
  for (const frame of ['text', 7, null, { id: 1, result: 'late' }, { id, method: 'asked' }, { id, result: null }]) {
    await topic.deliver(frame);
  }
  assert.deepEqual([id, await result, heard], [2, null, ['asked']]);
});
