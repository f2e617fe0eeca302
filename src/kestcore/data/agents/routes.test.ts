import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createConversation } from '../../../../test/support/conversations.ts';
import { kestrixCommand } from '../../../../test/support/kestrix-engine.ts';
import { findAssistantOf } from '../../../../test/support/scripted-conversation.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { AgentConnectionTest, AgentOverrides, ManagedAgent } from '../../../common/records/agent.ts';

const TOKEN = 'token-0123456789-abcd';
const folder = createTemporaryFolder();
const bin = join(folder.path, 'bin');
mkdirSync(bin);
const start = () => startTestBackend({ dataDir: join(folder.path, 'data'), env: { PATH: bin } });
let backend = await start();
after(() => backend.stop().then(folder.remove));

const list = () => backend.call<ManagedAgent[]>('GET', '/api/agents/management');
const find = async (id: string) => (await list()).find((agent) => agent.id === id);
const check = (id: string) => backend.call<AgentConnectionTest>('POST', `/api/agents/${id}/health-check`);

/** A program that notes the variable TOKEN in `<its path>.seen` and then speaks the protocol. */
function installAgent(path: string): string {
  const { command, args } = kestrixCommand(folder.path);
  const script = `#!/bin/sh\nprintf %s "$TOKEN" > "$0.seen"\nexec '${[command, ...args].join("' '")}'\n`;
  writeFileSync(path, script, { mode: 0o755 });
  return path;
}

test('a known agent is detected as it comes and goes, and what it reported outlives a restart', async () => {
  assert.partialDeepStrictEqual(await check('codex'), { code: 'command_not_found', command: 'codex' });
  const program = installAgent(join(bin, 'codex'));
  assert.partialDeepStrictEqual(await find('codex'), { status: 'unchecked', command: program });

  // An adapter that the user has installed goes before ours.
  const adapter = installAgent(join(bin, 'codex-acp'));
  assert.partialDeepStrictEqual(await check('codex'), { success: true, status: 'online' });
  await backend.stop();
  backend = await start();
  const config_options = [{ id: 'mode', current_value: 'default' }];
  assert.partialDeepStrictEqual(await find('codex'), { status: 'online', command: adapter, config_options });

  rmSync(adapter);
  rmSync(program);
  assert.equal((await find('codex'))?.status, 'missing');
});

test('a chat can be deleted while npm still fetches the adapter of its agent', async () => {
  const program = installAgent(join(bin, 'claude'));
  assert.ok(await find('claude'));
  const npm = join(bin, 'npm');
  writeFileSync(npm, `#!/bin/sh\n: > ${npm}.seen\nwhile [ -e ${npm} ]; do /bin/sleep 0.1; done\nexit 1`, {
    mode: 0o755,
  });
  const { id } = await createConversation(backend, {
    assistant: { id: (await findAssistantOf(backend, 'claude')).id },
  });
  const starting = backend.call('POST', `/api/conversations/${id}/runtime/ensure`).catch(() => {});
  await waitFor('npm', () => existsSync(`${npm}.seen`));
  await backend.call('DELETE', `/api/conversations/${id}`);
  assert.ok(existsSync(npm));
  await starting;
  for (const path of [npm, program]) rmSync(path);
});

test("Claude's own program is enough, once npm has brought the adapter", async () => {
  const program = installAgent(join(bin, 'claude'));
  const missing = { code: 'bridge_missing', command: 'claude-agent-acp', status: 'unchecked' };
  assert.partialDeepStrictEqual(await check('claude'), missing);

  const npm = join(bin, 'npm');
  writeFileSync(npm, '#!/bin/sh\necho ENOTFOUND >&2; exit 1', { mode: 0o755 });
  const failed = await check('claude');
  assert.partialDeepStrictEqual(failed, missing);
  assert.match(failed.error ?? '', /npm install -g .*\nENOTFOUND/s);

  const entry = 'node_modules/@agentclientprotocol/claude-agent-acp/dist/index.js';
  const adapter = "require('node:child_process').spawn(process.env.CLAUDE_CODE_EXECUTABLE, { stdio: 'inherit' })";
  const install = `PATH=/usr/bin:/bin\nmkdir -p "$(dirname ${entry})"\necho "${adapter}" > ${entry}`;
  // So npm ends for a person who has set a limit on the age of packages. Some versions refuse to hear of `before` then.
  for (const limit of ['"$npm_config_before" = null', '"$npm_config_before$npm_config_min_release_age" = 0']) {
    rmSync(join(folder.path, 'data/cache/claude-agent-acp'), { recursive: true, force: true });
    writeFileSync(npm, `#!/bin/sh\n[ ${limit} ] || exit 1\n${install}`);
    assert.partialDeepStrictEqual(await check('claude'), { success: true });
  }
  rmSync(npm);
  assert.partialDeepStrictEqual(await check('claude'), { success: true });
  rmSync(program);
});

test('a folder that PATH gains later is searched at once, and windows hear of what was found', async () => {
  const late = join(folder.path, 'late');
  mkdirSync(late);
  installAgent(join(late, 'gemini'));
  assert.equal((await find('gemini'))?.status, 'missing');
  using socket = await backend.openSocket();
  await backend.call('PUT', '/api/agents/search-path', { path: `${bin}:${late}` });
  await socket.waitForEvent('agents.changed');
  assert.equal((await find('gemini'))?.command, join(late, 'gemini'));
  await backend.call('PUT', '/api/agents/search-path', { path: bin });
});

test('overrides name the program and give it variables that no window can read', async () => {
  const program = installAgent(join(folder.path, 'elsewhere'));
  const put = (overrides: AgentOverrides) =>
    backend.call<AgentOverrides>('PUT', '/api/agents/gemini/overrides', overrides);
  const masked = await put({ command_override: program, env_override: { TOKEN } });
  assert.deepEqual(masked, { command_override: program, env_override: { TOKEN: '••••••••abcd' } });
  await put(masked);
  assert.equal((await check('gemini')).success, true);
  assert.equal(readFileSync(`${program}.seen`, 'utf8'), TOKEN);
  assert.doesNotMatch(readFileSync(join(backend.dataDir, 'kestcore.db-wal'), 'latin1'), new RegExp(TOKEN));

  await put({ command_override: null });
  assert.equal((await find('gemini'))?.status, 'missing');
});

test('a custom agent is tried, added, edited, switched off and deleted', async () => {
  const command = installAgent(join(folder.path, 'own'));
  const agent = await backend.call<ManagedAgent>('POST', '/api/agents/custom', {
    name: 'Own',
    command,
    env: { TOKEN },
  });
  assert.partialDeepStrictEqual(agent, { backend: 'custom', status: 'unchecked', env: { TOKEN: '••••••••abcd' } });
  await backend.call('PUT', `/api/agents/custom/${agent.id}`, { name: 'Renamed', env: agent.env });
  assert.partialDeepStrictEqual(await backend.call('POST', '/api/agents/custom/try-connect', agent), { success: true });
  assert.equal(readFileSync(`${command}.seen`, 'utf8'), TOKEN);

  await backend.call('PATCH', `/api/agents/${agent.id}/enabled`, { enabled: false });
  assert.partialDeepStrictEqual(await find(agent.id), { name: 'Renamed', enabled: false });
  assert.equal((await check(agent.id)).code, 'disabled');
  await backend.call('DELETE', `/api/agents/custom/${agent.id}`);
  await assert.rejects(check(agent.id), { status: 404 });
  await assert.rejects(backend.call('DELETE', '/api/agents/custom/codex'), { status: 400 });
});

test('who enters the whole line that starts an agent is told where its arguments go', async () => {
  const draft = { command: 'cline --acp' };
  const { error } = await backend.call<AgentConnectionTest>('POST', '/api/agents/custom/try-connect', draft);
  assert.match(error ?? '', /arguments belong into the field/);
});

test('a program that is no agent is offline, with the reason', async () => {
  const draft = { name: 'Broken', command: '/bin/sh', args: ['-c', 'echo out of order >&2; exit 1'] };
  const { id } = await backend.call<ManagedAgent>('POST', '/api/agents/custom', draft);
  assert.partialDeepStrictEqual(await check(id), { success: false, status: 'offline', code: 'acp_init_failed' });
  assert.match((await find(id))?.last_failure?.error ?? '', /out of order/);
});

test('the built-in engine passes its check once there is a model', async () => {
  assert.partialDeepStrictEqual(await check('kestrix'), { success: false, code: 'no_provider' });
  await backend.call('POST', '/api/providers', { platform: 'openai', name: 'OpenAI', models: ['gpt-5'] });
  assert.equal((await check('kestrix')).success, true);
});

test('the logo of every listed agent is served, and nothing else', async () => {
  for (const avatar of (await list()).flatMap((agent) => agent.avatar ?? [])) {
    assert.match(await (await backend.request(avatar)).text(), /^<svg/, avatar);
  }
  for (const path of ['agents/nobody.svg', 'brand/..%2Froutes.ts']) {
    assert.equal((await backend.request(`/api/assets/logos/${path}`)).status, 404);
  }
});
