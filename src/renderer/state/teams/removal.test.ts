import assert from 'node:assert/strict';
import { test } from 'node:test';
import { removeTeamSlotWithCronJob, removeTeamWithCronJobs } from './removal.ts';

const team = { id: 't', assistants: ['a', 'b', 'gone'].map((id) => ({ slot_id: id, conversation_id: id })) };
const getConversation = async (id: string) => (id === 'gone' ? null : { extra: { cronJobId: 'shared' } });

test('a task that members share is removed once, and before the team', async () => {
  const removed: string[] = [];
  const remove = async (id: string) => removed.push(id);
  await removeTeamWithCronJobs({ team, getConversation, removeCronJob: remove, removeTeam: ({ id }) => remove(id) });
  assert.deepEqual(removed, ['shared', 't']);
});

test('a member stays when its task cannot be removed', async () => {
  const removal = removeTeamSlotWithCronJob({
    team,
    slot_id: 'a',
    getConversation,
    removeCronJob: () => Promise.reject(new Error('busy')),
    removeAgent: () => assert.fail('the member was removed'),
  });
  await assert.rejects(removal, /busy/);
});
