import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sampleAssistant } from '../../../../test/support/sample-assistant.ts';
import type { ManagedAgent } from '../../../common/records/agent.ts';
import { isEmojiAvatar } from './assistant-avatar.ts';
import { buildRunnableAgentOptions, moveAssistant } from './assistant-helpers.ts';
import { sortAssistantsByOrder } from './assistant-order.ts';
import { type IdentifiedConversation, resolveConversationAssistant } from './conversation-assistant.ts';

const idsOf = (list: { id: string }[]) => list.map(({ id }) => id).join('');

test('assistants stand in the saved order, then by source, then by their own order', () => {
  const assistants = [
    sampleAssistant('a', { source: 'builtin' }),
    sampleAssistant('b', { sort_order: 2 }),
    sampleAssistant('c', { sort_order: 1 }),
    sampleAssistant('d', { source: 'generated' }),
    sampleAssistant('e', { enabled: false }),
  ];
  assert.equal(idsOf(sortAssistantsByOrder(assistants, [])), 'dcba');
  assert.equal(idsOf(sortAssistantsByOrder(assistants, ['gone', 'e', 'a', 'b', 'a'])), 'abdc');
});

test('a moved assistant takes the place of its target', () => {
  const list = [...'ABCD'].map((id) => ({ id }));
  assert.equal(idsOf(moveAssistant(list, 'A', 'C')), 'BCAD');
  assert.equal(idsOf(moveAssistant(list, 'D', 'B')), 'ADBC');
  assert.equal(moveAssistant(list, 'A', 'X'), list);
});

test('an agent that cannot run is offered only while it is the selected one', () => {
  const base = { name: '', agent_type: 'acp', agent_source: 'custom', enabled: true, status: 'online' } as const;
  const agents: ManagedAgent[] = [
    { ...base, id: 'a' },
    { ...base, id: 'a' },
    { ...base, id: 'b', enabled: false },
    { ...base, id: 'c', status: 'missing' },
    { ...base, id: 'd', agent_type: 'remote' },
  ];
  assert.equal(idsOf(buildRunnableAgentOptions(agents, 'en-US', 'b')), 'ab');
});

test('only an emoji is drawn as an avatar text', () => {
  for (const emoji of ['🤖', '✍️', '👩‍💻', '👍🏽', '🇫🇷']) assert.ok(isEmojiAvatar(emoji), emoji);
  for (const text of ['', 'AB', '1', '🤖 x']) assert.ok(!isEmojiAvatar(text), text);
});

const loading = { language: 'en-US', logos: new Map() };
const loaded = {
  ...loading,
  assistants: [sampleAssistant('writer', { name: 'Writer' })],
  adapters: [{ _extensionName: 'tools', id: 'agent:main', name: 'Adapter' }],
  remoteAgent: { name: 'Remote' },
};
const stored = (id: string, avatar: string) => ({ assistant: { id, name: 'Stored', avatar } });

const IDENTITIES: [string, Partial<IdentifiedConversation>, whileLoading: string, atLast: string][] = [
  ['its stored assistant', stored('writer', '🤖'), 'Stored', 'Stored'],
  ['the list, when the stored picture is a local file', stored('writer', '/Users/a.png'), 'loading', 'Writer'],
  ['the stored name, when the list lacks that assistant', stored('gone', '/Users/a.png'), 'loading', 'Stored'],
  ['its remote agent', { type: 'remote', extra: { remoteAgentId: 'r' } }, 'loading', 'Remote'],
  ['a prefixed assistant id', { extra: { assistant_id: 'builtin-writer' } }, 'loading', 'Writer'],
  ['the title of its rules', { extra: { preset_rules: '# *writer*' } }, 'loading', 'Writer'],
  ["an extension's agent", { extra: { custom_agent_id: 'ext:tools:agent:main' } }, 'loading', 'Adapter'],
  ['its backend', { extra: { agent_id: 'a', backend: 'open_coder-cli' } }, 'Open Coder Cli', 'Open Coder Cli'],
  ['nothing, without any of these', {}, 'none', 'none'],
];

for (const [source, fields, ...expected] of IDENTITIES) {
  test(`a conversation is named by ${source}`, () => {
    const answers = [loading, loaded].map((sources) =>
      resolveConversationAssistant({ type: 'acp', extra: {}, ...fields }, sources),
    );
    assert.deepEqual(
      answers.map(({ info, isLoading }) => (isLoading ? 'loading' : (info?.name ?? 'none'))),
      expected,
    );
  });
}
