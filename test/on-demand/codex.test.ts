// `npm run test:codex`: the backend with a real agent. It is a large download, and so no part of `npm test`.
import assert from 'node:assert/strict';
import { execSync } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import type { ConfigOptionAnswer, ConfigOptionList } from '../../src/common/records/config-option.ts';
import { createLongCommand } from '../support/chat.ts';
import { startScriptedBackend } from '../support/scripted-backend.ts';
import { findAssistantOf } from '../support/scripted-conversation.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';
import { startResponsesStub } from './responses-stub.ts';

/**
 * The version names both the cache folder and the package that npm fetches, so a new number leads
 * to a fresh install and leaves the old folder alone.
 */
const VERSION = '0.16.0';
const INSTALL_FOLDER = join(import.meta.dirname, '../../.cache', `codex-acp-${VERSION}`);

/** Gives the folder that holds the command. */
function fetchCodex(): string {
  const binFolder = join(INSTALL_FOLDER, 'node_modules/.bin');
  // The check looks for the command itself, so a folder left by an install that broke off earlier
  // does not count as done.
  if (!existsSync(join(binFolder, 'codex-acp'))) {
    mkdirSync(INSTALL_FOLDER, { recursive: true });
    // With the prefix set to the working folder, npm does not walk up and install into the
    // repository around it.
    const install = `npm install --prefix . --ignore-scripts @zed-industries/codex-acp@${VERSION}`;
    execSync(install, { cwd: INSTALL_FOLDER, stdio: 'inherit' });
  }
  return binFolder;
}

/**
 * The base URL ends in `/v1`, Codex adds `/responses` to it, and that ending is what the stub
 * answers to.
 */
const configFor = (baseUrl: string) => `
model = "gpt-5.2"
model_provider = "stub"

[model_providers.stub]
name = "Stub"
base_url = "${baseUrl}"
wire_api = "responses"
`;

test('Codex is found on the PATH and holds a conversation', async (t) => {
  using stub = await startResponsesStub();
  using home = createTemporaryFolder();
  writeFileSync(join(home.path, 'config.toml'), configFor(stub.baseUrl));
  // Codex starts login shells, which must not run the developer's own start-up files.
  const env = { HOME: home.path, CODEX_HOME: home.path, PATH: fetchCodex() + delimiter + process.env.PATH };
  // The fetched folder stands first on the PATH, so this release is found before one that the
  // developer has installed. Disposal runs in reverse order, so the backend ends before its home
  // folder and the stub go.
  await using backend = await startScriptedBackend({ env });
  // All the subtests share this chat and run in order: the mode, the queued replies and the words
  // said earlier carry over from one to the next.
  const chat = await backend.openChat({ assistantId: (await findAssistantOf(backend, 'codex')).id });
  const setMode = (value: string) => chat.call<ConfigOptionAnswer>('PUT', '/config-options/mode', { value });

  await t.test('it passes the connection test, lists its modes and takes one', async () => {
    assert.partialDeepStrictEqual(await backend.call('POST', '/api/agents/codex/health-check'), { success: true });
    const { config_options } = await chat.call<ConfigOptionList>('POST', '/runtime/ensure');
    const modes = config_options.find(({ category }) => category === 'mode')?.options.map(({ value }) => value);
    assert.deepEqual(modes, ['read-only', 'auto', 'full-access']);
    assert.equal((await setMode('read-only')).confirmation, 'observed');
  });

  await t.test('it streams text, and reports its usage and commands', async () => {
    const { text, turn_id } = await chat.talk('My word is quince');
    assert.match(text, /Hello from the stub\.$/);
    // The stub sends its greeting in three pieces, so fewer than three frames would mean that text
    // was held back and joined.
    assert.ok(chat.framesOf('content', turn_id).length >= 3);
    // The stub reports 1200 input and 300 output tokens, which make 1500.
    assert.partialDeepStrictEqual(await chat.call('GET', '/usage'), { used: 1500 });
    assert.partialDeepStrictEqual(await chat.call('GET', '/slash-commands'), [{ name: 'compact' }]);
  });

  await t.test('a command runs only after it was allowed', async () => {
    const input = { cmd: 'touch marker', sandbox_permissions: 'require_escalated', justification: 'To mark' };
    // The reply must be queued before the message is sent. Once the command has run, Codex asks
    // the model again, finds the queue empty and gets the greeting, which ends the turn.
    stub.reply({ name: 'exec_command', input });
    const sent = await chat.send('Leave a mark');
    const request = await chat.waitForRequest();
    // This check has to come before the confirmation, as it shows that the command waited for the
    // answer.
    assert.equal(existsSync(join(chat.workspace, 'marker')), false);
    await chat.confirm(request, 'allow');
    assert.equal((await chat.outcomeOf(sent)).state, 'ai_waiting_input');
    assert.equal(existsSync(join(chat.workspace, 'marker')), true);
  });

  await t.test('stop ends the command that it runs', async () => {
    // In this mode the command starts without a request, which nobody here would answer.
    await setMode('full-access');
    const sleep = createLongCommand();
    stub.reply({ name: 'exec_command', input: { cmd: sleep.line, yield_time_ms: 30_000 } });
    const sent = await chat.send('Sleep');
    // The process must run and its call must have reached the chat, or the cancellation could come
    // before there is a command to end.
    await waitFor('the command', () => sleep.isRunning() && chat.framesOf('acp_tool_call', sent.turn_id).length > 0);
    await chat.call('POST', '/cancel', sent);
    assert.equal((await chat.outcomeOf(sent)).state, 'stopped');
    await waitFor('the command to be gone', () => !sleep.isRunning(), 5_000);
  });

  await t.test('after a restart it resumes its session, and the replayed history adds no row', async () => {
    // The rows are counted before the restart. If there are 8, there must be 10 at the end: the
    // new question and its answer, and nothing from the replay.
    const rowCount = (await chat.rows()).length;
    await chat.call('POST', '/runtime/restart');
    await chat.talk('Which word?');
    assert.match(stub.requests.at(-1) ?? '', /My word is quince/);
    assert.doesNotMatch(stub.requests.at(-1) ?? '', /conversation_so_far/);
    assert.equal((await chat.rows()).length, rowCount + 2);
  });
});
