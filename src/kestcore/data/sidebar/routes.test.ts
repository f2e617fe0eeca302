/*
 * Checks the sidebar's groups, the archive, deletion and the list of mentionable conversations
 * against a real backend. Each test begins with the same six conversations from
 * `startWithHistory`, on a backend of its own, so none sees the changes of another. Results are
 * reduced to ids, and the expected lists also fix the order, newest first.
 */
import assert from 'node:assert/strict';
import { basename } from 'node:path';
import { test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createConversation, listConversations } from '../../../../test/support/conversations.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import type { MentionableConversation } from '../../../common/records/conversation.ts';
import { type SidebarGroup, type SidebarPage, sidebarGroupKey } from '../../../common/records/sidebar.ts';

/**
 * Seeds one pinned conversation, two in a project made from the temporary folder, and three loose
 * ones. The caller must hold the result with `await using`, which stops the backend and then
 * removes the folder.
 */
async function startWithHistory() {
  const folder = createTemporaryFolder();
  const backend = await startTestBackend();
  await createConversation(backend, { id: 'pin', name: 'Pinned', extra: { pinned: true } });
  const { project_id } = await createConversation(backend, { id: 'work-1', extra: { workspace: folder.path } });
  await createConversation(backend, { id: 'work-2', name: 'ÜBER 100%', extra: { workspace: folder.path } });
  // Created one at a time, because the lists are ordered by time and parallel requests could
  // arrive in any order.
  for (const id of ['chat-1', 'chat-2', 'chat-3']) await createConversation(backend, { id });

  const readGroups = async (query = '') =>
    (await backend.call<{ groups: SidebarGroup[] }>('GET', `/api/sidebar?${query}`)).groups;
  return {
    backend,
    projectId: project_id,
    projectName: basename(folder.path),
    readGroups,
    // Turns each group into its type followed by its ids, such as `['project', 'work-2',
    // 'work-1']`.
    summarize: async (query?: string) => (await readGroups(query)).map((group) => [group.scope.type, ...idsOf(group)]),
    archive: (...ids: string[]) =>
      Promise.all(ids.map((id) => backend.call('POST', `/api/sidebar/conversation/${id}/archive`))),
    listIds: async () => (await listConversations(backend)).items.map(({ id }) => id),
    [Symbol.asyncDispose]: () => backend.stop().then(folder.remove),
  };
}

/**
 * Items of another type than a conversation are left out.
 */
function idsOf({ items }: SidebarPage): string[] {
  return items.flatMap((item) => (item.type === 'conversation' ? [item.conversation.id] : []));
}

test('conversations are grouped by pin and project, and each group pages on its own', async () => {
  await using history = await startWithHistory();
  // The limit holds for each group: the project's two conversations just fit, while the third chat
  // is cut off.
  assert.deepEqual(await history.summarize('limit=2'), [
    ['pinned', 'pin'],
    ['project', 'work-2', 'work-1'],
    ['chats', 'chat-3', 'chat-2'],
  ]);
  // With a limit of 1 the pinned group is complete and drops out. The project has shown `work-2`
  // and the chats `chat-3`, so following each cursor must give what comes after those, without
  // repeating them.
  const rest = [];
  for (const { scope, next_cursor } of (await history.readGroups('limit=1')).filter((group) => group.has_more)) {
    const path = `/api/sidebar/items?scope=${sidebarGroupKey(scope)}&cursor=${next_cursor}`;
    rest.push(idsOf(await history.backend.call<SidebarPage>('GET', path)));
  }
  assert.deepEqual(rest, [['work-1'], ['chat-2', 'chat-1']]);
});

test('archived conversations leave the lists, are never shown as pinned, and come back as they were', async () => {
  await using history = await startWithHistory();
  const before = await history.summarize();
  await history.archive('pin');
  await history.backend.call('POST', `/api/sidebar/project/${history.projectId}/archive`);
  // `pin` was archived by itself and the two work conversations through their project, which
  // leaves the three chats.
  assert.deepEqual(await history.listIds(), ['chat-3', 'chat-2', 'chat-1']);
  // The archived `pin` still carries its pin, yet it is listed among the chats.
  assert.deepEqual(await history.summarize('archived=true'), [
    ['project', 'work-2', 'work-1'],
    ['chats', 'pin'],
  ]);
  await history.backend.call('POST', '/api/sidebar/conversation/pin/unarchive');
  await history.backend.call('POST', `/api/sidebar/project/${history.projectId}/unarchive`);
  // Comparing with the first summary proves that the pin, the project and the order have all come
  // back.
  assert.deepEqual(await history.summarize(), before);
});

test('emptying the archive and a dry run delete nothing that is in use', async () => {
  await using history = await startWithHistory();
  const remove = (path: string) => history.backend.call('DELETE', `/api/sidebar/${path}`);
  await history.archive('work-1', 'chat-1', 'chat-2');
  // `chat-3` was never archived, so deleting it through the archive is a conflict.
  await assert.rejects(remove('archived/conversation/chat-3'), { status: 409 });
  await remove('archived/conversation/chat-2');
  // Takes only `work-1`; its neighbour `work-2` is not archived and must survive, as the dry run
  // below shows.
  await remove(`archived/project/${history.projectId}`);
  assert.deepEqual(await history.summarize('archived=true'), [['chats', 'chat-1']]);
  await remove('archived');
  assert.deepEqual(await history.summarize('archived=true'), []);

  assert.partialDeepStrictEqual(await remove(`project/${history.projectId}?dry_run=true`), {
    conversation_ids: ['work-2'],
  });
  // `work-2` is still listed, so the dry run named it without deleting it.
  assert.deepEqual(await history.listIds(), ['chat-3', 'work-2', 'pin']);
  await remove(`project/${history.projectId}`);
  assert.deepEqual(await history.listIds(), ['chat-3', 'pin']);
});

test('a message may mention the other conversations that the user sees', async () => {
  await using history = await startWithHistory();
  // Neither this archived conversation nor the health check created next may turn up in the
  // results below.
  await history.archive('chat-1');
  await createConversation(history.backend, { extra: { is_health_check: true } });
  const list = (query: string) =>
    history.backend.call<{ items: MentionableConversation[]; next_cursor?: string }>(
      'GET',
      `/api/session-messages/mentionable?current_conversation_id=chat-3&${query}`,
    );
  // Each key is a query string and each value the ids it must give. `q=über+100%25` decodes to
  // `über 100%` and must find the name in capitals, percent sign included. `q=_` must find
  // nothing, because the underscore is plain text and no wildcard. Of the four candidates a first
  // page takes three, so its cursor leaves `pin`.
  for (const [query, ids] of Object.entries({
    '': ['chat-2', 'work-2', 'work-1', 'pin'],
    'q=über+100%25': ['work-2'],
    'q=_': [],
    'id=pin': ['pin'],
    [`project_id=${history.projectId}`]: ['work-2', 'work-1'],
    [`cursor=${(await list('limit=3')).next_cursor}`]: ['pin'],
  })) {
    assert.deepEqual(
      (await list(query)).items.map(({ id }) => id),
      ids,
      query,
    );
  }
  assert.equal((await list('id=work-1')).items[0]?.project, history.projectName);
});
