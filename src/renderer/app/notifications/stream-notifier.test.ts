import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerRequests, silenceConsole } from '../../../../test/support/page-globals.ts';
import { configService } from '../../../common/backend-client/config-service.ts';
import { refreshConversationList } from '../../state/conversations/conversation-list.ts';
import { createStreamNotifier } from './stream-notifier.ts';
import { desktopChannel } from './turn-notifications.ts';

silenceConsole();

test('each turn and each request notifies once, as far as the settings allow', async (t) => {
  const items = [
    { id: 'chat', name: 'A name of twenty-six signs', extra: {} },
    { id: 'run', name: ' ', extra: { cron_job_id: 'job' } },
  ];
  answerRequests(t, () => Response.json({ items }));
  await refreshConversationList();
  const bodies: string[] = [];
  const notify = createStreamNotifier({ ...desktopChannel, show: (body) => bodies.push(body) });
  const finish = (conversation_id: string, turn_id: string) =>
    notify({ type: 'finish', data: null, msg_id: 'm', conversation_id, turn_id });
  const ask = () =>
    notify({ type: 'ask', data: { request_id: 'r', questions: [] }, msg_id: 'm', conversation_id: 'run' });

  configService.setLocal('system.notificationEnabled', false);
  ask();
  assert.equal(bodies.length, 0);
  configService.setLocal('system.notificationEnabled', true);
  configService.setLocal('system.cronNotificationEnabled', false);
  for (const _repeat of [1, 2]) {
    finish('chat', 'a');
    finish('run', 'b');
    ask();
  }
  notify({ type: 'error', data: 'No', msg_id: 'm', conversation_id: 'chat', turn_id: 'c' });
  assert.deepEqual(bodies, [
    '"A name of twenty-six…" has finished responding',
    'An agent is waiting for your confirmation',
    'A name of twenty-six…: The agent could not reply',
  ]);
});
