/*
 * Drives the assistant endpoints through a running test backend. All tests but the last share one
 * backend, so what a test leaves behind is still there for the next, and assertions on the list
 * look for single entries instead of the whole. The last test starts two backends on one data
 * folder, because it has to kill the first.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createConversation } from '../../../../test/support/conversations.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { SUPPORTED_LANGUAGES } from '../../../common/language.ts';
import type { ManagedAgent } from '../../../common/records/agent.ts';
import type { Assistant, AssistantDetail } from '../../../common/records/assistant.ts';

const backend = await startTestBackend();
after(() => backend.stop());

/**
 * Encoded because an id may hold characters that would break the path, such as `old/one?` in the
 * import test.
 */
const pathOf = (id: string) => `/api/assistants/${encodeURIComponent(id)}`;
const list = () => backend.call<Assistant[]>('GET', '/api/assistants');
const read = (id: string, locale = 'en-US') => backend.call<AssistantDetail>('GET', `${pathOf(id)}?locale=${locale}`);
const create = (fields: object = {}) => backend.call<Assistant>('POST', '/api/assistants', { name: 'Own', ...fields });
const update = (id: string, fields: object) => backend.call<Assistant>('PUT', pathOf(id), { id, ...fields });
const writeRules = (assistant_id: string, content: string, locale?: string) =>
  backend.call('POST', '/api/skills/assistant-rule/write', { assistant_id, content, locale });
/**
 * The path of the running Node.js serves as a command that surely exists on this machine.
 */
const addAgent = () =>
  backend.call<ManagedAgent>('POST', '/api/agents/custom', { name: 'Mine', command: process.execPath });

test('every built-in assistant has rules and speaks every language, and none can be deleted', async () => {
  const builtin = (await list()).filter(({ source }) => source === 'builtin');
  assert.ok(builtin.some(({ id }) => id === 'kestui-assistant'));
  for (const { id, name_i18n, description_i18n, prompts_i18n } of builtin) {
    // `texts ?? {}` makes an absent set of translations fail like an incomplete one.
    for (const texts of [name_i18n, description_i18n, prompts_i18n]) {
      assert.deepEqual(Object.keys(texts ?? {}).sort(), SUPPORTED_LANGUAGES.toSorted());
    }
    // The shipped rules are read from a file named after the id, so this also fails for an
    // assistant that has texts but no such file.
    assert.notEqual((await read(id)).rules.content, '');
    await assert.rejects(backend.call('DELETE', pathOf(id)), { status: 403 });
  }
});

test('an agent has its assistant from the moment it is added until it is removed', async () => {
  const agent = await addAgent();
  const own = await create({ agent_id: agent.id });
  // The source is compared too, since `own` uses the same agent.
  const findGenerated = async () => (await list()).find((a) => a.source === 'generated' && a.agent_id === agent.id);
  const id = (await findGenerated())?.id ?? '';
  // The name in this update is dropped, because a generated assistant takes it from its agent; the
  // description is kept.
  assert.partialDeepStrictEqual(await update(id, { name: 'Other', description: 'Fast' }), {
    name: 'Mine',
    description: 'Fast',
  });
  assert.partialDeepStrictEqual(await createConversation(backend, { assistant: { id } }), {
    type: 'acp',
    assistant: { id, name: 'Mine' },
  });

  await backend.call('DELETE', `/api/agents/custom/${agent.id}`);
  assert.equal(await findGenerated(), undefined);
  // The user's own assistant outlives its agent. It stays in the list, but as missing and not
  // selectable for a team.
  assert.partialDeepStrictEqual(await list(), [{ id: own.id, agent_status: 'missing', team_selectable: false }]);
});

test('an update changes only the fields it holds, and an empty one counts', async () => {
  const { id } = await create({ description: 'Helps', recommended_prompts: ['Hi'], enabled_skills: ['a'] });
  // An empty string and an empty list are values, not absent fields. The name and the prompts are
  // not sent, so they must stay.
  await update(id, { description: '', enabled_skills: [] });
  const { profile, prompts, defaults } = await read(id);
  assert.deepEqual([profile.name, profile.description], ['Own', '']);
  // Only `enabled_skills` was sent, yet `defaults.skills` is empty as well, because `applyDraft`
  // keeps the two lists equal.
  assert.deepEqual([prompts.recommended, defaults.skills.value], [['Hi'], []]);
  await assert.rejects(update('gone', {}), { status: 404 });
});

test("saving a built-in assistant's own texts keeps its translations; an edit wins in every language", async () => {
  const shipped = await read('cowork', 'de-DE');
  // The German name is one of the base's own texts, so nothing is stored and the whole detail must
  // read as before.
  await update('cowork', { name: shipped.profile.name_i18n?.['de-DE'] });
  assert.deepEqual(await read('cowork', 'de-DE'), shipped);

  // `Max` matches no shipped name, so the translations are emptied and Japanese shows `Max` too.
  // The empty rules likewise count as a text and hide the shipped ones.
  assert.deepEqual((await update('cowork', { name: 'Max' })).name_i18n, {});
  await writeRules('cowork', '');
  assert.partialDeepStrictEqual(await read('cowork', 'ja-JP'), { profile: { name: 'Max' }, rules: { content: '' } });
});

test('rules are kept for each language, and whoever names none that has any gets the ones written last', async () => {
  const { id } = await create();
  await writeRules(id, 'Be brief', 'en-US');
  await writeRules(id, 'Sei knapp', 'de-DE');
  const readRules = () => Promise.all(['en-US', 'ja-JP'].map(async (locale) => (await read(id, locale)).rules.content));
  // Japanese has no rules of its own, so it gets the German ones, which were written last. The
  // read without a locale below gets the same.
  assert.deepEqual(await readRules(), ['Be brief', 'Sei knapp']);
  assert.equal((await backend.call<AssistantDetail>('GET', pathOf(id))).rules.content, 'Sei knapp');
  await backend.call('DELETE', `/api/skills/assistant-rule/${id}`);
  // One removal clears every language, and an own assistant has no shipped rules to fall back on.
  assert.deepEqual(await readRules(), ['', '']);
});

test('a conversation starts with the wish, else the fixed value, else what this agent used last', async () => {
  const { id } = await create({ defaults: { permission: { mode: 'fixed', value: 'auto_edit' } } });
  async function startWith(conversation_overrides: object) {
    const { extra } = await createConversation(backend, { assistant: { id, conversation_overrides } });
    return [extra.current_model_id, extra.session_mode];
  }
  assert.deepEqual(await startWith({}), [undefined, 'auto_edit']);
  assert.deepEqual(await startWith({ model: 'large', permission: 'yolo' }), ['large', 'yolo']);
  // Both wishes were remembered, but only the model shows: its default is `auto`, so `large`
  // returns, while the fixed `auto_edit` wins over the remembered `yolo`.
  assert.deepEqual(await startWith({}), ['large', 'auto_edit']);
  await update(id, { agent_id: (await addAgent()).id });
  // The new agent would not know `large`, so it is forgotten. The fixed permission is part of the
  // definition and stays.
  assert.deepEqual(await startWith({}), [undefined, 'auto_edit']);
});

test('a picked picture is served for as long as any assistant or chat shows it', async () => {
  using folder = createTemporaryFolder();
  const picture = join(folder.path, 'face.png');
  writeFileSync(picture, 'pixels');
  const { id, avatar = '' } = await create({ avatar: picture });
  // The copy is given the served address and not the path, so both assistants share one stored
  // picture.
  const copy = await create({ avatar });
  const chat = await createConversation(backend, { assistant: { id: copy.id } });
  // With the original gone, only the stored picture can answer the requests below.
  folder.remove();
  await backend.call('DELETE', pathOf(id));
  assert.equal(await (await backend.request(avatar)).text(), 'pixels');
  // No assistant shows the picture from here on; the chat alone keeps it.
  await update(copy.id, { avatar: '🤖' });
  assert.equal(await (await backend.request(avatar)).text(), 'pixels');
  await backend.call('DELETE', `/api/conversations/${chat.id}`);
  // An update clears unused pictures after saving, so this edit makes sure that has happened since
  // the chat was deleted.
  await update(copy.id, { avatar: '🐈' });
  assert.equal((await backend.request(avatar)).status, 404);
  await assert.rejects(create({ avatar: '/etc/passwd' }), { status: 400 });
});

test('an import keeps ids, goes on after a bad entry, and can be repeated', async () => {
  // The first entry lacks the required name. The second has an id that needs encoding in a path.
  const assistants = [{ id: 'nameless' }, { id: 'old/one?', name: 'Old', prompts: ['Hi'] }];
  const run = () => backend.call('POST', '/api/assistants/import', { assistants });
  assert.partialDeepStrictEqual(await run(), { imported: 1, skipped: 0, failed: 1, errors: [{ id: 'nameless' }] });
  // The known id is now skipped instead of being added twice.
  assert.partialDeepStrictEqual(await run(), { imported: 0, skipped: 1 });
  assert.deepEqual((await read('old/one?')).prompts.recommended, ['Hi']);
});

test('switches and edits survive a restart', async () => {
  using folder = createTemporaryFolder();
  await using first = await startTestBackend({ dataDir: folder.path });
  await first.call('PATCH', '/api/assistants/generated-kestrix/state', { enabled: false });
  await first.call('PUT', '/api/assistants/cowork', { name: 'Max' });
  // Killed without a chance to tidy up, so only what was already written when the calls were
  // answered can survive.
  await first.stop('SIGKILL');
  await using second = await startTestBackend({ dataDir: folder.path });
  assert.partialDeepStrictEqual(await second.call('GET', '/api/assistants'), [
    { id: 'generated-kestrix', enabled: false },
    { id: 'cowork', name: 'Max' },
  ]);
});
