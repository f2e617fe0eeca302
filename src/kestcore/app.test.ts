import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { createBackendClient } from '../../test/support/backend-client.ts';
import { createConversation } from '../../test/support/conversations.ts';
import { registerScriptedAgent } from '../../test/support/scripted-conversation.ts';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { waitFor } from '../../test/support/wait-for.ts';
import { HOST_SECRET_VARIABLE } from '../common/backend-protocol.ts';
import { BUSY_REFUSALS } from '../common/busy-refusals.ts';
import { startBackend } from './app.ts';
import { readOptions } from './base/process/options.ts';
import type { TurnEnd, TurnRequest } from './running/sessions/doors.ts';

const folder = createTemporaryFolder();
const backend = await startBackend(
  readOptions(['--port', '0', '--data-dir', folder.path], { [HOST_SECRET_VARIABLE]: 'secret' }),
);
after(() => backend.stop().finally(folder.remove));
const { sessions } = backend.services;
const client = createBackendClient(backend.port, 'secret');

test('a driver instructs a turn, hears its requests, frames and end, and can begin the next from there', async () => {
  const { assistant } = await registerScriptedAgent(client, ['--steering']);
  const { id } = await createConversation(client, { name: 'Driven', assistant: { id: assistant.id } });
  const ends: TurnEnd[] = [];
  const requests: TurnRequest[] = [];
  let said = '';
  sessions.addContributor(() => ({ instructions: 'You lead the team.' }));
  sessions.onFrame((frame) => {
    if (frame.type === 'content') said += JSON.stringify(frame.data);
  });
  sessions.onRequest((request) => requests.push(request));
  const stopFailing = sessions.onTurnEnded(() => {
    stopFailing();
    throw new Error('A broken listener, which must not harm the others');
  });
  sessions.onTurnEnded((end) => ends.push(end));
  sessions.onTurnEnded(
    ({ origin }) => origin === 'schedule' && sessions.send(id, { content: 'fail', origin: 'channel' }),
  );

  const { turn_id } = await sessions.send(id, { content: 'context ; write a.txt pear ; wait 500', origin: 'schedule' });
  const { confirmation } = await waitFor('the request', () => requests[0]);
  sessions.answer(id, confirmation.id, 'allow');
  await assert.rejects(sessions.send(id, { content: 'Hi', origin: 'teammate' }), {
    message: BUSY_REFUSALS.turnRunning,
  });

  const { outcome, origin } = await waitFor('the second end', () => ends[1]);
  assert.match(said, /You lead the team\./);
  assert.partialDeepStrictEqual(ends[0], {
    conversationId: id,
    turnId: turn_id,
    origin: 'schedule',
    outcome: { state: 'ai_waiting_input' },
  });
  assert.equal(origin, 'channel');
  assert.ok(outcome.state === 'error' && outcome.error.message !== '');
});
