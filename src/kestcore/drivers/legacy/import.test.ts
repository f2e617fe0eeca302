import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { listConversations } from '../../../../test/support/conversations.ts';
import { createLegacyDatabase } from '../../../../test/support/legacy-database.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { MessagePage } from '../../../common/records/message.ts';

const PAGE_BYTES = 4096;
/** Long enough for a row to have a page to itself. */
const FILLING = '.'.repeat(3000);

test('a damaged page costs only the rows on it, and a task that cannot be planned says so', async () => {
  using folder = createTemporaryFolder();
  using db = createLegacyDatabase(folder.path, 26);
  const texts = ['before', 'torn message', 'after'];
  for (const [index, note] of ['first', 'torn chat', 'last'].entries())
    db.addChat(
      `chat-${index}`,
      { extra: { note: note + FILLING } },
      index === 0 ? texts.map((text) => text + FILLING) : [],
    );
  db.addChat('vast', {});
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
  db.exec('VACUUM');
  const bytes = readFileSync(db.path);
  for (const mark of ['torn message', 'torn chat']) {
    const start = Math.floor(bytes.indexOf(mark) / PAGE_BYTES) * PAGE_BYTES;
    bytes.fill(0xff, start, start + PAGE_BYTES);
  }
  writeFileSync(db.path, bytes);

  await using backend = await startTestBackend({ dataDir: folder.path });
  await waitFor('the import to end', () => /has been imported|import stopped/.test(backend.getOutput()));
  assert.deepEqual((await listConversations(backend)).items.map(({ id }) => id).sort(), ['chat-0', 'chat-2']);
  const { items } = await backend.call<MessagePage>('GET', '/api/conversations/chat-0/messages');
  assert.deepEqual(
    items.map(({ id }) => id),
    ['chat-0-0', 'chat-0-2'],
  );
  assert.match(backend.getOutput(), /Skipped messages #2.*Skipped conversations #2.*Skipped conversations #4/s);
  assert.partialDeepStrictEqual(await backend.call('GET', '/api/cron/jobs'), [{ state: { last_status: 'error' } }]);
  assert.ok(readFileSync(db.path).equals(bytes));
});
