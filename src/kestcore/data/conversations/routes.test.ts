/*
 * Exercises the conversation routes over HTTP and the socket, against one backend that the tests
 * share, except for the clock test, which starts its own. The small helpers wrap one request each,
 * and the tests combine them: create, change, then read back or list. Conversations of earlier
 * tests stay in the shared backend, so the list tests compare with a list read beforehand instead
 * of fixed counts.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createConversation, listConversations } from '../../../../test/support/conversations.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import type { ApiConversation, ConversationListChange } from '../../../common/records/conversation.ts';
import type { Project } from '../../../common/records/project.ts';

const backend = await startTestBackend();
after(() => backend.stop());

const create = (fields?: object) => createConversation(backend, fields);
const read = (id: string) => backend.call<ApiConversation>('GET', `/api/conversations/${id}`);
const patch = (id: string, body: object) => backend.call<ApiConversation>('PATCH', `/api/conversations/${id}`, body);
const remove = (id: string) => backend.call('DELETE', `/api/conversations/${id}`);
const clone = (conversation: object) =>
  backend.call<ApiConversation>('POST', '/api/conversations/clone', { conversation });

test('windows hear of a conversation from its creation to its deletion, which takes its temporary folder', async () => {
  using socket = await backend.openSocket();
  const { id, type, extra, runtime } = await create({ name: 'Plan', extra: { workspace: '' } });
  assert.deepEqual([type, extra.is_temporary_workspace, runtime?.state], ['kestrix', true, 'idle']);
  assert.ok(extra.workspace && existsSync(extra.workspace));

  await patch(id, { name: 'Trip' });
  for (const step of ['archive', 'unarchive']) await backend.call('POST', `/api/sidebar/conversation/${id}/${step}`);
  assert.equal(await remove(id), true);
  // The deletion is announced last, so once it has arrived, the events compared below are
  // complete.
  await socket.waitForEvent<ConversationListChange>('conversation.listChanged', ({ action }) => action === 'deleted');
  // An archived conversation is announced without its record, and so is a deleted one. That is why
  // the third event, from archiving, has no name, while the fourth, from unarchiving, has it
  // again.
  assert.deepEqual(
    socket
      .received<ConversationListChange>('conversation.listChanged')
      .map(({ action, conversation }) => [action, conversation?.name]),
    [
      ['created', 'Plan'],
      ['updated', 'Trip'],
      ['updated', undefined],
      ['updated', 'Trip'],
      ['deleted', undefined],
    ],
  );
  assert.equal(existsSync(extra.workspace), false);
  await assert.rejects(read(id), { status: 404, code: 'NOT_FOUND' });
});

test('conversations in one folder share a project, and the folder outlives them', async () => {
  using folder = createTemporaryFolder();
  const first = await create({ extra: { workspace: folder.path } });
  // The second request spells the same folder with a trailing slash and claims that it is
  // temporary. Neither may matter: both conversations land in one project, and the service takes
  // the flag from the opened workspace, not from the request, so the removals leave the folder
  // alone.
  const second = await create({ extra: { workspace: `${folder.path}/`, is_temporary_workspace: true } });
  const { explorer } = await backend.call<Project>('GET', `/api/projects/${second.project_id}`);
  assert.partialDeepStrictEqual(explorer.entries, [
    { pe_id: explorer.workspace_pe_id, display_path: folder.path, runtime_status: 'available' },
  ]);
  assert.partialDeepStrictEqual(await backend.call('GET', `/api/conversations/${first.id}/associated`), [
    { id: second.id },
  ]);
  await Promise.all([remove(first.id), remove(second.id)]);
  assert.ok(existsSync(folder.path));
});

for (const inner of ['', 'site']) {
  test(`a temporary folder is kept once the user has chosen ${inner ? 'a folder in it' : 'it'}`, async () => {
    const temporary = await create();
    const workspace = join(temporary.extra.workspace ?? '', inner);
    // With `recursive`, the call also passes when the folder exists already.
    mkdirSync(workspace, { recursive: true });
    // Naming the path in a request is what makes it the user's choice, even if it began as a
    // temporary folder.
    const chosen = await create({ extra: { workspace } });
    await remove(temporary.id);
    await remove(chosen.id);
    assert.ok(existsSync(workspace));
  });
}

test('a copy keeps settings and workspace, but not the pin', async () => {
  const model = { provider_id: 'local', model: 'small' };
  const original = await create({ name: 'Plan', model, extra: { pinned: true, session_mode: 'yolo' } });
  // The body carries the id of a stored conversation, so the service copies that one under a new
  // id. The last call of this test gives an id that is not stored yet; it goes the way of a plain
  // creation and keeps the id.
  const copy = await clone({ ...original, name: 'Plan B' });
  assert.notEqual(copy.id, original.id);
  assert.deepEqual([copy.name, copy.model, copy.extra.session_mode, copy.pinned], ['Plan B', model, 'yolo', undefined]);
  // The copy works in the original's folder, which must stay as long as the copy needs it.
  await remove(original.id);
  assert.ok(existsSync(copy.extra.workspace ?? ''));
  assert.equal((await clone({ ...copy, id: 'given-id' })).id, 'given-id');
});

// The three workspaces are a folder that does not exist, a file and a relative path. Each refusal
// has to come before anything is stored, which the unchanged list shows.
for (const { name, fields, refusal } of [
  ...['/no/such/folder', import.meta.filename, 'src'].map((workspace) => ({
    name: `the workspace ${workspace}`,
    fields: { extra: { workspace } },
    refusal: { code: 'WORKSPACE_PATH_UNAVAILABLE', details: { workspace_path: workspace } },
  })),
  { name: 'an unknown assistant', fields: { assistant: { id: 'gone' } }, refusal: { status: 404 } },
  { name: 'no agent at all', fields: { assistant: undefined }, refusal: { status: 400 } },
  { name: 'an id that is a path', fields: { id: '../x' }, refusal: { status: 400 } },
  { name: 'rubbish for extra', fields: { extra: { default_files: 7 } }, refusal: { status: 400 } },
]) {
  test(`nothing is created with ${name}`, async () => {
    const before = await listConversations(backend);
    await assert.rejects(create(fields), refusal);
    assert.deepEqual(await listConversations(backend), before);
  });
}

test('a derived title replaces the first name, but never one that the user gave', async () => {
  const { id } = await create({ name: 'x'.repeat(100_000) });
  assert.ok((await read(id)).name.length <= 500);
  assert.equal((await patch(id, { name: 'Derived', name_source: 'auto' })).name, 'Derived');
  // Without `name_source` the name counts as the user's and becomes protected. A derived title is
  // then ignored without an error: the request succeeds and answers the old name.
  await patch(id, { name: 'Mine' });
  assert.equal((await patch(id, { name: 'Derived', name_source: 'auto' })).name, 'Mine');
});

test('parallel merges all land, and replacing extra cannot lose the workspace', async () => {
  const { id, extra, modified_at } = await create();
  // Each patch sets keys that the others leave alone, so a merge into a stale record would show as
  // a lost key. `modified_at` has to stay the same, because a changed setting is no use of the
  // conversation.
  const changes = [{ pinned: true, pinned_at: 5 }, { sortOrder: 2 }, { last_token_usage: { total_tokens: 9 } }];
  await Promise.all(changes.map((change) => patch(id, { extra: change, merge_extra: true })));
  assert.partialDeepStrictEqual(await read(id), {
    pinned: true,
    pinned_at: 5,
    modified_at,
    extra: Object.assign({}, extra, ...changes),
  });

  // Without `merge_extra` the given `extra` takes the place of the old one: pin and usage go,
  // while the workspace is put back from the stored record.
  const replaced = await patch(id, { extra: { sortOrder: 1 } });
  assert.deepEqual([replaced.pinned_at, replaced.extra.last_token_usage], [undefined, undefined]);
  assert.equal(replaced.extra.workspace, extra.workspace);
  // Another workspace than the stored one is refused, merged or not.
  await assert.rejects(patch(id, { extra: { workspace: '/' }, merge_extra: true }), { status: 400 });
});

test('the list pages newest first without gaps, also when conversations arrive meanwhile', async () => {
  // Seven more conversations make sure that pages of three need several cursors.
  await Promise.all(Array.from({ length: 7 }, () => create()));
  const all = (await listConversations(backend)).items;
  assert.ok(all.every((each, index) => each.modified_at >= (all[index + 1]?.modified_at ?? 0)));

  let page = await listConversations(backend, 'limit=3');
  const paged = [...page.items];
  // The newcomer stands above the place where the first page ended, so the later pages neither
  // show it nor shift by one.
  await create();
  while (page.has_more) {
    page = await listConversations(backend, `limit=3&cursor=${page.next_cursor}`);
    paged.push(...page.items);
  }
  assert.deepEqual(paged, all);
});

test('what was used last stands on top, also after the clock went back', async () => {
  using folder = createTemporaryFolder();
  // Preloads a module that puts `Date.now` forward by 36e5 milliseconds, which is one hour.
  const hourAhead = '--import "data:text/javascript,const%20{now}=Date;Date.now=()=>now()+36e5"';
  // Both backends use the same data folder, one after the other. The second clock is an hour
  // behind the time that the first one stored, and its conversation must still come first.
  for (const env of [{ NODE_OPTIONS: hourAhead }, {}]) {
    const own = await startTestBackend({ dataDir: folder.path, env });
    const { id } = await createConversation(own);
    assert.equal((await listConversations(own)).items[0]?.id, id);
    await own.stop();
  }
});

test("a session server's token is neither answered nor stored in the clear", async () => {
  const transport = { type: 'http', url: 'https://tools.example/mcp', headers: { authorization: 'token-7f3a9' } };
  const created = await create({ extra: { selected_session_mcp_servers: [{ id: 'x', name: 'Tools', transport }] } });
  assert.deepEqual(created.extra.mcp_servers, ['Tools']);
  assert.doesNotMatch(JSON.stringify(created), /token-7f3a9/);
  // The raw bytes of every file whose name starts like the database's are searched, so a journal
  // kept beside it counts, too.
  for (const name of readdirSync(backend.dataDir).filter((each) => each.startsWith('kestcore.db'))) {
    assert.equal(readFileSync(join(backend.dataDir, name)).includes('token-7f3a9'), false);
  }
});

test('the workspace listing stays inside the workspace', async () => {
  using folder = createTemporaryFolder();
  mkdirSync(join(folder.path, 'src'));
  writeFileSync(join(folder.path, 'src/a.ts'), '');
  // The link's own path lies within the workspace but its target does not, so comparing the
  // written paths alone would let `out` pass.
  symlinkSync('/', join(folder.path, 'out'));
  const { id } = await create({ extra: { workspace: folder.path } });
  const list = (path: string) => backend.call('GET', `/api/conversations/${id}/workspace?path=${path}`);
  assert.deepEqual(await list('src'), [{ name: 'a.ts', type: 'file' }]);
  for (const path of ['..', 'out', '/etc']) await assert.rejects(list(path), { code: 'PATH_OUTSIDE_SANDBOX' });
});
