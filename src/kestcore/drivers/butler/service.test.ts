import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { STUB_KEY, STUB_MODEL, startProviderStub } from '../../../../test/support/provider-stub.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import type { Assistant } from '../../../common/records/assistant.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';
import { BUTLER_ID } from '../../data/assistants/service.ts';
import { BUTLER_TOOLS_PATH } from './service.ts';

const backend = await startScriptedBackend();
after(() => backend.stop());

const call = (name: string, input: object) => ({ name: `mcp__orvel-rure__${name}`, input });

test('the butler sees the setup without its keys, checks a model and creates an assistant that works', async () => {
  using stub = await startProviderStub();
  const provider_id = (await backend.call<ModelProvider>('POST', '/api/providers', stub.provider)).id;
  const model = { provider_id, model: STUB_MODEL };
  const butler = await backend.openChat({ assistantId: BUTLER_ID, model, overrides: { permission: 'yolo' } });
  const poet = { name: 'Poet', avatar: '🪶', rules: 'Always rhyme.', enabled_skills: ['create-skill'] };
  stub.reply({
    toolCalls: [
      call('describe_setup', {}),
      call('check_model', { provider_id, model: 'missing' }),
      call('create_assistant', poet),
    ],
  });
  await butler.talk('Make me a poet');
  const told = JSON.stringify(stub.requests.at(-1)?.body);
  assert.match(told, /available_skills.*create-skill.*has_key.*log_folder.*The model missing does not exist/);
  assert.ok(!told.includes(STUB_KEY));

  const created = (await backend.call<Assistant[]>('GET', '/api/assistants')).find(({ name }) => name === 'Poet');
  assert.ok(created);
  await (await backend.openChat({ assistantId: created.id, model })).talk('Hi');
  const { messages, tools } = stub.requests.at(-1)?.body ?? {};
  assert.match(JSON.stringify(messages), /Always rhyme.*create-skill/);
  assert.doesNotMatch(JSON.stringify(tools), /orvel-rure/);
});

test('the tools answer nobody without their token', async () => {
  const request = { jsonrpc: '2.0', id: 1, method: 'tools/list' };
  await assert.rejects(backend.call('POST', BUTLER_TOOLS_PATH, request), { status: 401 });
});
