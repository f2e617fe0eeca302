import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Confirmation } from '../../../../common/records/confirmation.ts';
import { followRequests } from './requests.ts';

test('a permission that nobody answers is denied after ten minutes, and a late "yes" allows nothing', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const request = { id: 'r', call_id: 'r', description: 'rm a.txt', options: [{ label: 'Allow', value: 'allow' }] };
  const open: Confirmation[] = [request];
  const replies: unknown[] = [];
  const said: string[] = [];
  const onRequest = t.mock.fn(
    (_listener: Parameters<Parameters<typeof followRequests>[0]['onRequest']>[0]) => () => {},
  );
  using requests = followRequests(
    {
      onRequest,
      onFrame: () => () => {},
      listConfirmations: () => open,
      answer(_conversationId, _requestId, reply) {
        replies.push(reply);
        open.pop();
      },
    },
    'c',
    async (text) => said.push(text) > 0,
  );
  onRequest.mock.calls[0]?.arguments[0](Object({ conversationId: 'c' }));

  t.mock.timers.tick(9 * 60_000);
  assert.deepEqual(replies, []);
  t.mock.timers.tick(60_000);
  assert.equal(requests.take('yes'), false);
  assert.deepEqual(replies, ['cancel']);
  assert.match(said.join('|'), /rm a\.txt.*\|There was no answer/s);
});
