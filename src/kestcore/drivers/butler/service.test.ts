/*
 * Plays the butler's conversations against a scripted backend, with a stub in place of the model
 * provider. A test queues tool calls as the reply of the model, lets the turn run, and then reads
 * the last request the stub received, which contains what the tools answered. The tests share one
 * backend, so what one creates is still there for the next; the check for an empty server list
 * relies on no earlier test having saved one.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { MCP_SERVER_PATH } from '../../../../test/support/mcp-server.ts';
import { STUB_KEY, STUB_MODEL, startProviderStub } from '../../../../test/support/provider-stub.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import { skillFile } from '../../../../test/support/skills.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import type { Assistant } from '../../../common/records/assistant.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';
import { BUTLER_ID } from '../../data/assistants/service.ts';
import { BUTLER_TOOLS_PATH } from './service.ts';

/**
 * Started once for the whole module, as the tests need no backend of their own; `after` stops it
 * when they are done.
 */
const backend = await startScriptedBackend();
after(() => backend.stop());

/**
 * The prefix contains the name of the tool server in `service.ts`: 'check_model' becomes
 * 'mcp__orvel-rure__check_model'. Renaming the server there means changing it here.
 */
const call = (name: string, input: object) => ({ name: `mcp__orvel-rure__${name}`, input });

test('the butler sees the setup without its keys, checks a model and creates an assistant that works', async () => {
  // `using` disposes of the stub at the end of the test, also when an assertion throws.
  using stub = await startProviderStub();
  const provider_id = (await backend.call<ModelProvider>('POST', '/api/providers', stub.provider)).id;
  const model = { provider_id, model: STUB_MODEL };
  // With 'yolo' the tools that leave the asking to the conversation run at once, so this turn
  // needs no confirmation.
  const butler = await backend.openChat({ assistantId: BUTLER_ID, model, overrides: { permission: 'yolo' } });
  const poet = { name: 'Poet', avatar: '🪶', rules: 'Always rhyme.', enabled_skills: ['skill-creator'] };
  stub.reply({
    toolCalls: [
      call('describe_setup', {}),
      call('check_model', { provider_id, model: 'missing' }),
      call('create_assistant', poet),
    ],
  });
  await butler.talk('Make me a poet');
  // The body of the last request includes the results of all three calls.
  const told = JSON.stringify(stub.requests.at(-1)?.body);
  // The order of the pattern is the order of the calls: first the setup with its skills, providers
  // and log folder, then the failed check of the model.
  assert.match(told, /Create a skill.*has_key.*log_folder.*The model missing does not exist/);
  assert.ok(!told.includes(STUB_KEY));

  const created = (await backend.call<Assistant[]>('GET', '/api/assistants')).find(({ name }) => name === 'Poet');
  assert.ok(created);
  // Talks to the new assistant itself, to show that its rules and skill reach the model and were
  // not merely stored.
  await (await backend.openChat({ assistantId: created.id, model })).talk('Hi');
  const { messages, tools } = stub.requests.at(-1)?.body ?? {};
  assert.match(JSON.stringify(messages), /Always rhyme.*skill-creator/);
  // The butler's tools must stay with the butler and not appear in a conversation of another
  // assistant.
  assert.doesNotMatch(JSON.stringify(tools), /orvel-rure/);
});

test('the butler imports and attaches a skill, and starts a server only when the user agrees', async () => {
  using stub = await startProviderStub();
  using folder = createTemporaryFolder();
  writeFiles(folder.path, { 'SKILL.md': skillFile('rhymes') });
  const provider_id = (await backend.call<ModelProvider>('POST', '/api/providers', stub.provider)).id;
  const model = { provider_id, model: STUB_MODEL };
  const butler = await backend.openChat({ assistantId: BUTLER_ID, model, overrides: { permission: 'yolo' } });
  const defaults = { skills: { mode: 'auto' } };
  const { id } = await backend.call<Assistant>('POST', '/api/assistants', { name: 'Bard', defaults });

  // Runs one turn in which exactly one question comes up. The turn is awaited only after the
  // confirmation, because the tool itself waits for that answer; awaiting it earlier would never
  // end. Gives back what the card showed and what the model was told.
  async function answer(choice: string, ...toolCalls: ReturnType<typeof call>[]) {
    stub.reply({ toolCalls });
    const turn = await butler.send('Go on');
    const request = await butler.waitForRequest();
    await butler.confirm(request, { value: choice });
    await butler.outcomeOf(turn);
    return { shown: request.command_type ?? '', told: JSON.stringify(stub.requests.at(-1)?.body) };
  }

  const attach = call('attach_skill', { assistant_id: id, skill_name: 'rhymes' });
  // Two calls but one question: `import_skill` asks even under 'yolo', while `attach_skill` goes
  // through. The import has to come first, as attaching wants an installed skill.
  await answer('proceed_once', call('import_skill', { path: folder.path }), attach);
  assert.ok((await (await backend.openChat({ assistantId: id, model })).read()).extra.skills?.includes('rhymes'));

  // The space in the value is there to make the quoting visible in the command shown.
  const env = { WORD: 'two words' };
  const add = call('add_mcp_server', { name: 'words', command: process.execPath, args: [MCP_SERVER_PATH], env });
  const { shown } = await answer('cancel', add);
  assert.ok(shown.startsWith('WORD="two words" ') && shown.includes(MCP_SERVER_PATH), shown);
  // After a refusal nothing may be saved, although the draft had already been checked.
  assert.deepEqual(await backend.call('GET', '/api/mcp/servers'), []);
  // The same call with a yes saves the server, starts it and lists its tools.
  assert.match((await answer('proceed_once', add)).told, /success\W+true\W+tools\W+word\W+fail/);
  // Uses the capital letter on purpose: the saved server is called "words" and is found all the
  // same. Testing it asks again, since each start needs its own yes.
  assert.ok((await answer('cancel', call('test_mcp_server', { name: 'Words' }))).shown.includes(MCP_SERVER_PATH));
});

test('the tools answer nobody without their token', async () => {
  // A well-formed request, so that the refusal can only come from the lack of a token.
  const request = { jsonrpc: '2.0', id: 1, method: 'tools/list' };
  await assert.rejects(backend.call('POST', BUTLER_TOOLS_PATH, request), { status: 401 });
});
