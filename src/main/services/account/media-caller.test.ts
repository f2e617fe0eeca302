/*
 * Plays two turns of one conversation against a test media service. The first orders a picture and
 * is then left; the second asks for the same price and must be told of that order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MEDIA_KEY, startMediaService } from '../../../../test/support/media-service.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { createMediaStudio } from '../media-studio/studio.ts';
import { createManagedMediaToolCaller } from './media-caller.ts';

test('an agent that asks for a price again learns what it has ordered already', async (t) => {
  const { path, remove } = createTemporaryFolder();
  const service = await startMediaService();
  const access = { baseUrl: service.baseUrl, apiKey: MEDIA_KEY };
  // The studio's ties to the account are fixed answers here: a quote costs 4 credits and is
  // affordable.
  const studio = await createMediaStudio(path, {
    checkSession() {},
    listProfiles: async () => [{ ...service.profile('image'), ...access, id: 'painter' }],
    quote: async () => ({ credits: 4, count: 1, affordable: true }),
    admit: async () => 4,
    findService: async () => access,
    onOrderAnswered() {},
  });
  t.after(() => studio.dispose().then(service.stop).then(remove));
  const call = createManagedMediaToolCaller(async () => studio);
  const budget = { id: 'budget', reserved_quota: 1, model_calls: 1 };
  const place = { conversationId: 'a chat', workspace: path, model: 'small' };
  // Turns share the conversation but neither the id nor the `mediaJobs` map, so the second can
  // learn of the order only from the studio.
  const startTurn = (id: string) => ({ ...place, id, budget, callsUsed: 0, mediaJobs: new Map<string, string>() });
  const quote = async (task: ReturnType<typeof startTurn>) =>
    Object(await call(task, 'quote', { kind: 'image', prompt: 'A heron' }));

  const stopped = startTurn('stopped');
  const { quote_id, ordered } = await quote(stopped);
  assert.equal(ordered, undefined);
  const { id } = Object(await call(stopped, 'generate', { quote_id }));
  // Without this wait the job could still be running, and its status below would not be
  // "completed".
  await studio.whenEnded(id);
  assert.deepEqual((await quote(startTurn('next'))).ordered, [{ id, prompt: 'A heron', status: 'completed' }]);
});
