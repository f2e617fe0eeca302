import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answerRequests, silenceConsole } from '../../../../test/support/page-globals.ts';
import { configService } from '../../../common/backend-client/config-service.ts';
import { refreshConversationList } from '../../state/conversations/conversation-list.ts';
import { createRunNotifier, createStreamNotifier } from './stream-notifier.ts';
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
  assert.deepEqual(bodies, [
    '"A name of twenty-six…" has finished responding',
    'An agent is waiting for your confirmation',
  ]);
});

test("a team is told of once, at the end of its run, and not at each member's turn", async (t) => {
  const members = [
    { slot_id: 'l', role: 'lead', conversation_id: 'lead' },
    { slot_id: 'a', role: 'teammate', conversation_id: 'ann' },
  ].map((slot) => ({ ...slot, context_reset: { supported: false, availability: 'ready' } }));
  const items = members.map(({ conversation_id: id }) => ({ id, name: `Crew - ${id}`, extra: { team_id: 'crew' } }));
  answerRequests(t, ({ path }) =>
    Response.json(path.startsWith('/api/teams/') ? { id: 'crew', name: 'Crew', assistants: members } : { items }),
  );
  await refreshConversationList();
  configService.setLocal('system.notificationEnabled', true);
  const told: string[][] = [];
  const channel = {
    ...desktopChannel,
    show: (...[body, news]: Parameters<typeof desktopChannel.show>) => void told.push([body, news.conversationId]),
  };

  const notify = createStreamNotifier(channel);
  for (const conversation_id of ['lead', 'ann']) {
    notify({ type: 'finish', data: null, msg_id: 'm', conversation_id, turn_id: conversation_id });
  }
  const tellOfRun = createRunNotifier(channel);
  for (const status of ['running', 'completed'] as const) {
    await tellOfRun({ team_id: 'crew', team_run_id: 'r', status });
  }
  assert.deepEqual(told, [['"Crew" has finished responding', 'lead']]);
});
