import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { STUB_MODEL, startProviderStub } from '../../../../test/support/provider-stub.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import { findAssistantOf } from '../../../../test/support/scripted-conversation.ts';
import type { MemoryEntry } from '../../../common/records/memory.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';

const [backend, stub] = await Promise.all([startScriptedBackend(), startProviderStub()]);
after(() => Promise.all([backend.stop(), stub.stop()]));
const provider = await backend.call<ModelProvider>('POST', '/api/providers', stub.provider);
const kestrix = {
  assistantId: (await findAssistantOf(backend, 'kestrix')).id,
  model: { provider_id: provider.id, model: STUB_MODEL },
};

const remember = (category: string, content: string) =>
  backend.call<MemoryEntry>('POST', '/api/memory', { category, content });
const search = async (q: string) =>
  (await backend.call<MemoryEntry[]>('GET', `/api/memory/search?q=${encodeURIComponent(q)}`)).map(
    ({ content }) => content,
  );

async function firstRequestFor(task: string): Promise<string> {
  stub.reply({ text: 'Fine.' });
  await (await backend.openChat(kestrix)).talk(task);
  return JSON.stringify(stub.requests.at(-1)?.body.messages);
}

await remember('preference', 'Always answer in French');
await remember('fact', 'The staging database listens on port 6543');
for (let index = 0; index < 20; index += 1)
  await remember(index % 2 ? 'fact' : 'preference', `Unrelated trifle ${index}`);

test('a new conversation is told the standing wishes, what shares its words, and few others', async () => {
  const request = await firstRequestFor('Back up the databases');
  assert.match(request, /Always answer in French/);
  assert.match(request, /port 6543/);
  assert.equal(request.match(/Unrelated trifle/g)?.length, 3);
  assert.doesNotMatch(await firstRequestFor('Write the poem'), /6543/);
});

test('an agent of the protocol is told too, but not what was saved after its conversation began', async () => {
  const chat = await backend.openChat();
  const late = await remember('rule', 'Never use semicolons');
  const { text } = await chat.talk('context');
  assert.match(text, /Always answer in French/);
  assert.doesNotMatch(text, /semicolons/);
  await backend.call('DELETE', `/api/memory/${late.id}`);
});

test('whoever writes to a bot is told nothing of what the user has had remembered', async () => {
  const chat = await backend.openChat({ extra: { channel_chat_id: 'team' } });
  assert.doesNotMatch((await chat.talk('context')).text, /French/);
});

test('the search follows edits and deletions, in a language without blanks too', async () => {
  const { id } = await remember('fact', '我们的数据库在上海');
  assert.deepEqual(await search('请检查上海的机器 "OR* (NEAR'), ['我们的数据库在上海']);
  await backend.call('PUT', `/api/memory/${id}`, { category: 'fact', content: 'Moved to Lisbon' });
  assert.deepEqual([await search('上海'), await search('lisbon')], [[], ['Moved to Lisbon']]);
  await backend.call('DELETE', `/api/memory/${id}`);
  assert.deepEqual(await search('lisbon'), []);
});

test('switched off, nothing is told', async () => {
  await backend.call('PUT', '/api/memory/settings', { enabled: false });
  assert.doesNotMatch(await firstRequestFor('Back up the databases'), /French|6543|trifle/);
});
