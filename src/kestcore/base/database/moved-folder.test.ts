import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createConversation } from '../../../../test/support/conversations.ts';
import { seedConversations, textRow } from '../../../../test/support/seed.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import type { ApiConversation } from '../../../common/records/conversation.ts';
import type { ChatMessage } from '../../../common/records/message.ts';

test('chats find their files again in a data folder that has moved to another home, and projects stay', async () => {
  using home = createTemporaryFolder();
  using project = createTemporaryFolder();
  const [former, present] = [join(home.path, 'anna', 'data'), join(home.path, 'ben', 'data')];
  const picture = join(former, 'uploads', 'cat.png');
  const workspace = seedConversations(former, [{ id: 'chat', rows: [textRow(`See ${picture}`)] }]);
  {
    await using backend = await startTestBackend({ dataDir: former });
    await createConversation(backend, { id: 'own', extra: { workspace: project.path } });
  }
  mkdirSync(join(home.path, 'ben'));
  renameSync(former, present);

  await using backend = await startTestBackend({ dataDir: present });
  const read = (id: string) => backend.call<ApiConversation>('GET', `/api/conversations/${id}`);
  const found = (await read('chat')).extra.workspace;
  assert.equal(found, workspace.replace(former, present));
  assert.ok(found && existsSync(found));
  assert.equal((await read('own')).extra.workspace, project.path);
  const { content } = await backend.call<ChatMessage>('GET', '/api/conversations/chat/messages/row-0');
  assert.deepEqual(content, { content: `See ${join(present, 'uploads', 'cat.png')}` });
});

test('a work folder that has moved alone is followed, also when the person has opened one of its folders since', async () => {
  using home = createTemporaryFolder();
  const [data, work] = [join(home.path, 'data'), join(home.path, 'drive')];
  const picture = join(data, 'tool-pictures', 'cat.png');
  const opened = seedConversations(data, [{ id: 'before' }]).replace(data, work);
  const workspace = seedConversations(data, [{ id: 'chat', rows: [textRow(`See ${picture}`)] }]);
  mkdirSync(join(data, 'tool-pictures'));
  mkdirSync(work);
  renameSync(join(data, 'conversations'), join(work, 'conversations'));
  {
    await using backend = await startTestBackend({ dataDir: data });
    await createConversation(backend, { id: 'own', extra: { workspace: opened } });
  }
  rmSync(join(data, 'conversations'), { recursive: true, force: true });

  await using backend = await startTestBackend({ dataDir: data, args: ['--work-dir', work] });
  const read = (id: string) => backend.call<ApiConversation>('GET', `/api/conversations/${id}`);
  assert.equal((await read('chat')).extra.workspace, workspace.replace(data, work));
  assert.equal((await read('own')).extra.workspace, opened);
  const { content } = await backend.call<ChatMessage>('GET', '/api/conversations/chat/messages/row-0');
  assert.deepEqual(content, { content: `See ${picture}` });
});

test('uploads that were named by a link in the former home are found by the one in the new home', async () => {
  using home = createTemporaryFolder();
  const [former, present] = [join(home.path, 'anna'), join(home.path, 'ben')];
  mkdirSync(join(former, 'Application Support', 'data'), { recursive: true });
  symlinkSync(join(former, 'Application Support', 'data'), join(former, '.data'));
  const picture = join(former, '.data', 'uploads', 'cat.png');
  seedConversations(join(former, '.data'), [{ id: 'chat', rows: [textRow(`See ${picture}`)] }]);
  renameSync(former, present);
  rmSync(join(present, '.data'));
  symlinkSync(join(present, 'Application Support', 'data'), join(present, '.data'));

  await using backend = await startTestBackend({ dataDir: join(present, '.data') });
  const { content } = await backend.call<ChatMessage>('GET', '/api/conversations/chat/messages/row-0');
  assert.deepEqual(content, { content: `See ${picture.replace(former, present)}` });
});

test('a copied home is used where it is now, and its projects are followed once the original is gone', async () => {
  using root = createTemporaryFolder();
  const [former, present] = [join(root.path, 'anna'), join(root.path, 'ben')];
  const dataIn = (home: string) => join(home, 'settings', 'data');
  const shopIn = (home: string) => join(home, 'projects', 'shop');
  mkdirSync(shopIn(former), { recursive: true });
  mkdirSync(dataIn(former), { recursive: true });
  const workspace = seedConversations(dataIn(former), [
    { id: 'chat', rows: [textRow(`See ${join(dataIn(former), 'media-studio', 'results', 'cat.png')}`)] },
    { id: 'plan', rows: [textRow(`See ${join(shopIn(former), 'plan.md')}`)] },
  ]);
  {
    await using backend = await startTestBackend({ dataDir: dataIn(former) });
    await createConversation(backend, { id: 'own', extra: { workspace: shopIn(former) } });
  }
  cpSync(former, present, { recursive: true });

  for (const isGone of [false, true]) {
    if (isGone) rmSync(former, { recursive: true });
    await using backend = await startTestBackend({ dataDir: dataIn(present) });
    const read = (id: string) => backend.call<ApiConversation>('GET', `/api/conversations/${id}`);
    const readRow = (id: string) => backend.call<ChatMessage>('GET', `/api/conversations/${id}/messages/row-0`);
    assert.equal((await read('chat')).extra.workspace, workspace.replace(former, present));
    assert.ok(JSON.stringify(await readRow('chat')).includes(join(dataIn(present), 'media-studio')));
    const shop = shopIn(isGone ? present : former);
    assert.equal((await read('own')).extra.workspace, shop);
    assert.ok(JSON.stringify(await readRow('plan')).includes(join(shop, 'plan.md')));
  }
});
