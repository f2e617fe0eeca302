import assert from 'node:assert/strict';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { seedConversations } from '../../../../test/support/seed.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import type { Artifact } from '../../../common/records/artifact.ts';
import type { SendMessageResult } from '../../../common/records/conversation.ts';

type Deliverable = Artifact<'deliverable'>;

const LOGO = '/api/conversations/chat/artifacts/logo';
const logo: Deliverable = {
  id: 'logo',
  conversation_id: 'chat',
  kind: 'deliverable',
  status: 'active',
  created_at: 1,
  updated_at: 1,
  payload: { title: 'Logo', kind: 'image', state: 'waiting', slot_id: 'a', position: 0, revision: 1, versions: [] },
};

test('a version outlives its file, and of two changes from one revision only the first is taken', async () => {
  using folder = createTemporaryFolder();
  const file = join(seedConversations(folder.path, [{ id: 'chat', artifacts: [logo] }]), 'logo.svg');
  await using backend = await startTestBackend({ dataDir: folder.path });
  using socket = await backend.openSocket();
  const publish = (path: string, expected_revision: number) =>
    backend.call<Deliverable>('POST', `${LOGO}/versions`, { path, expected_revision });

  writeFileSync(file, '<svg/>');
  const versionId = (await publish(file, 1)).payload.versions[0]?.version_id;
  await assert.rejects(publish(file, 1), { status: 409 });
  await assert.rejects(publish(join(folder.path, 'kestcore.db'), 2), { code: 'PATH_OUTSIDE_SANDBOX' });
  rmSync(file);
  const content = await backend.request(`${LOGO}/versions/${versionId}/content`);
  assert.deepEqual([content.headers.get('content-type'), await content.text()], ['image/svg+xml', '<svg/>']);

  const adopt = () => backend.call('PATCH', LOGO, { adopted_version_id: versionId, expected_revision: 2 });
  await adopt();
  await assert.rejects(adopt(), { status: 409 });
  await backend.call('PATCH', LOGO, { status: 'dismissed' });

  const last = await socket.waitForEvent<Deliverable>('conversation.artifact', ({ status }) => status === 'dismissed');
  assert.partialDeepStrictEqual(last.payload, { revision: 4, adopted_version_id: versionId });
  assert.deepEqual(await backend.call('GET', '/api/conversations/chat/artifacts'), [last]);
});

test('a message that refers to a version takes its file along, and one to an unknown version is refused', async () => {
  using folder = createTemporaryFolder();
  const file = join(seedConversations(folder.path, [{ id: 'chat', artifacts: [logo] }]), 'logo.svg');
  await using backend = await startTestBackend({ dataDir: folder.path });
  const send = (version_id?: string) =>
    backend.call<SendMessageResult>('POST', '/api/conversations/chat/messages', {
      content: 'Make it blue',
      artifact_references: [{ artifact_id: 'logo', version_id }],
    });
  writeFileSync(file, '<svg/>');
  const { payload } = await backend.call<Deliverable>('POST', `${LOGO}/versions`, { path: file, expected_revision: 1 });

  await assert.rejects(send('unknown'), { status: 404 });
  const { msg_id } = await send(payload.versions[0]?.version_id);
  assert.partialDeepStrictEqual(await backend.call('GET', `/api/conversations/chat/messages/${msg_id}`), {
    content: { content: `Make it blue\n\n[[KEST_FILES]]\n${payload.versions[0]?.file_path}` },
  });
});
