import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildCreateRequest, type NewConversation } from './create-request.ts';

const server = (id: string, builtin: boolean) => ({
  id,
  name: id,
  builtin,
  transport: { type: 'http', url: '' } as const,
});

const EMPTY_DRAFT = { content: '', atPath: [], uploadFile: [], sessions: [] };

const CHOICES: NewConversation = {
  assistantId: 'a',
  locale: 'en-US',
  models: { kind: 'agent', selectedId: undefined },
  mode: 'default',
  thoughtLevel: null,
  skills: [
    { name: 'auto-on', source: 'builtin', is_auto_inject: true },
    { name: 'auto-off', source: 'builtin', is_auto_inject: true },
    { name: 'own', source: 'custom', is_auto_inject: true },
  ],
  skillNames: ['own', 'auto-on'],
  mcpServers: [server('own', false), server('shipped', true), server('unchosen', false)],
  mcpIds: ['shipped', 'own'],
};

test('optional skills are named when on, and injected ones when off', () => {
  const overrides = buildCreateRequest(CHOICES, EMPTY_DRAFT, '').assistant?.conversation_overrides;
  assert.deepEqual([overrides?.skill_ids, overrides?.disabled_builtin_skill_ids], [['own'], ['auto-off']]);
});

test("an agent's session is handed the built-in servers, our own engine all chosen ones", () => {
  const engine = { kind: 'provider', current: { id: 'p', use_model: 'm' } } as const;
  for (const [models, expected] of [
    [CHOICES.models, ['shipped']],
    [engine, ['own', 'shipped']],
  ] as const) {
    const { extra } = buildCreateRequest({ ...CHOICES, models }, EMPTY_DRAFT, '');
    assert.deepEqual(extra?.selected_mcp_server_ids, ['own']);
    assert.deepEqual(
      extra?.selected_session_mcp_servers?.map(({ id }) => id),
      expected,
    );
  }
});
