/*
 * Tests the import from outside: fill an old database in a temporary folder, start a backend on
 * it, wait for the closing line in its output, then ask the API what arrived. The rows have to be
 * in place before the backend starts.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { listConversations } from '../../../../test/support/conversations.ts';
import { createLegacyDatabase } from '../../../../test/support/legacy-database.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { MessagePage } from '../../../common/records/message.ts';

test('a row with a number that is too large is left out, and a task that cannot be planned says so', async () => {
  using folder = createTemporaryFolder();
  using db = createLegacyDatabase(folder.path, 26);
  db.addChat('chat', {}, ['Hello']);
  db.addChat('vast', {});
  // The largest 64-bit integer, far above the 2^53 - 1 up to which JavaScript numbers are exact.
  db.exec("UPDATE conversations SET updated_at = 9223372036854775807 WHERE id = 'vast'");
  db.add('cron_jobs', {
    id: 'task',
    name: 'Task',
    schedule_kind: 'cron',
    schedule_value: 'nonsense',
    schedule_description: '',
    payload_message: 'Look',
    conversation_id: '',
    agent_type: 'kestrix',
    created_by: 'user',
  });
  // Taken before the start and compared at the end, to show that the import only reads the old
  // file.
  const bytes = readFileSync(db.path);

  await using backend = await startTestBackend({ dataDir: folder.path });
  // A stopped import ends the wait too, so that the assertions below fail with a reason instead of
  // a timeout.
  await waitFor('the import to end', () => /has been imported|import stopped/.test(backend.getOutput()));
  assert.deepEqual(
    (await listConversations(backend)).items.map(({ id }) => id),
    ['chat'],
  );
  // The row could not be read, so its id is unknown and the warning falls back on the rowid.
  assert.match(backend.getOutput(), /Skipped conversations #2/);
  assert.partialDeepStrictEqual(await backend.call('GET', '/api/cron/jobs'), [{ state: { last_status: 'error' } }]);
  assert.ok(readFileSync(db.path).equals(bytes));
});

test('the tool steps of an old chat keep their results, and neither unknown rows nor old questions are shown', async () => {
  using folder = createTemporaryFolder();
  using db = createLegacyDatabase(folder.path, 26);
  db.addChat('chat', {});
  // callId is to be renamed, but newText is not: what stands under input belongs to the agent.
  const step = { callId: 'a', name: 'WriteFile', input: { newText: 'b' } };
  const result = {
    confirmationDetails: { type: 'edit', fileName: 'x.md' },
    resultDisplay: { fileName: 'x.md', fileDiff: '+b' },
  };
  const message = { conversation_id: 'chat', position: 'left' };
  db.add('messages', { ...message, id: '1', type: 'tool_group', content: [{ ...step, ...result }] });
  db.add('messages', { ...message, id: '2', type: 'retired_kind', content: {} });
  db.add('messages', { ...message, id: '3', type: 'acp_permission', content: { options: [{ optionId: 'allow' }] } });

  await using backend = await startTestBackend({ dataDir: folder.path });
  await waitFor('the import to end', () => /has been imported/.test(backend.getOutput()));
  const { items } = await backend.call<MessagePage>('GET', '/api/conversations/chat/messages?content_mode=full');
  // confirmationDetails keeps its own name while the fields inside it are renamed; resultDisplay
  // changes at both levels.
  const content = [
    {
      call_id: 'a',
      name: 'WriteFile',
      input: { newText: 'b' },
      confirmationDetails: { type: 'edit', file_name: 'x.md' },
      result_display: { file_name: 'x.md', file_diff: '+b' },
    },
  ];
  // Hidden messages still come back from the API, which shows that they were stored and not
  // dropped.
  assert.partialDeepStrictEqual(items, [{ content, hidden: false }, { hidden: true }, { hidden: true }]);
});
