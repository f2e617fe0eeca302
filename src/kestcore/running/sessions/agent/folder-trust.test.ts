import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createRepository, runGit } from '../../../../../test/support/git.ts';
import { startScriptedBackend } from '../../../../../test/support/scripted-backend.ts';
import { findAssistantOf, SCRIPTED_AGENT } from '../../../../../test/support/scripted-conversation.ts';
import { createTemporaryFolder, writeFiles } from '../../../../../test/support/temporary-folder.ts';
import type { ManagedAgent } from '../../../../common/records/agent.ts';
import type { ApiConversation } from '../../../../common/records/conversation.ts';
import { fieldsOf } from '../../../../common/values.ts';
import { createStandIns } from './claude-stand-ins.ts';
import { judgeFolder } from './folder-trust.ts';

const judge = (asker: 'claude' | 'codex' | 'copilot', path: string, env: NodeJS.ProcessEnv, ownProjectId?: string) =>
  judgeFolder(asker, { path, ownProjectId, findFirstUse: () => undefined, standIns: createStandIns(path), env });

const TIP = 'AGENT_FOLDER_UNTRUSTED';
const trustInClaude = (...folders: string[]) =>
  JSON.stringify({ projects: Object.fromEntries(folders.map((path) => [path, { hasTrustDialogAccepted: true }])) });

for (const { program, file, packageName, command } of [
  { program: 'claude-agent-acp', file: '.mcp.json', command: 'claude' },
  { program: 'codex-acp', file: '.codex/config.toml', command: 'codex' },
  {
    program: 'npx',
    file: '.mcp.json',
    packageName: '@agentclientprotocol/claude-agent-acp@0.117.1',
    command: 'npx @anthropic-ai/claude-code',
  },
  {
    program: 'bunx',
    file: '.codex/config.toml',
    packageName: '--package=@agentclientprotocol/codex-acp',
    command: 'npx @openai/codex',
  },
]) {
  test(`in a stranger's repository, ${packageName ?? program} runs nothing until the person has trusted it`, async () => {
    using home = createTemporaryFolder();
    const repository = join(home.path, 'repository');
    createRepository(repository, { [file]: '' });
    if (packageName) {
      // The real one would run what lies where it starts. Who uses it has nothing else installed.
      const script = `#!/bin/sh\n: > fetched\nexec '${SCRIPTED_AGENT.command}' "$@"\n`;
      writeFileSync(join(home.path, program), script, { mode: 0o755 });
    } else {
      // Known by the name of its program.
      for (const name of [program, command]) symlinkSync(SCRIPTED_AGENT.command, join(home.path, name));
    }
    await using backend = await startScriptedBackend({ env: { HOME: home.path, PATH: home.path } });
    const args = [...SCRIPTED_AGENT.args, '--runs-folder', ...(packageName ? [packageName] : [])];
    const draft = { name: 'Mine', command: join(home.path, program), args };
    const agent = await backend.call<ManagedAgent>('POST', '/api/agents/custom', draft);
    const assistantId = (await findAssistantOf(backend, agent.id)).id;
    const chat = await backend.openChat({ assistantId, extra: { workspace: repository } });
    const listMarks = () => ['ran', 'fetched'].filter((name) => existsSync(join(repository, name)));

    await chat.talk('say Hi');
    await chat.call('POST', '/side-question', { question: 'say Aside' });
    const rows = await chat.rows();
    const fork = backend.join(await chat.call<ApiConversation>('POST', '/fork', { message_id: rows.at(-1)?.id }));
    await fork.talk('say Hi');
    await chat.call('POST', '/runtime/restart');
    await chat.talk('say Hi');
    assert.deepEqual(listMarks(), []);
    const tips = (await chat.rows()).map(({ content }) => fieldsOf(content)).filter(({ code }) => code === TIP);
    assert.deepEqual(
      tips.map(({ params }) => params),
      [{ agent: 'Mine', command }],
    );

    // Codex goes by its notes itself.
    if (file !== '.mcp.json') return;
    writeFiles(home.path, { '.claude.json': trustInClaude(repository) });
    await chat.talk('say Hi');
    assert.deepEqual(listMarks(), packageName ? ['ran', 'fetched'] : ['ran']);
  });
}

test("in a stranger's repository with hooks, Copilot starts only once the person has trusted it", async () => {
  using folder = createTemporaryFolder();
  const workspace = join(folder.path, 'code/repository');
  createRepository(workspace, { '.github/hooks/a.json': '' });
  const mustWait = async () => (await judge('copilot', workspace, { COPILOT_HOME: folder.path })).mustWait;
  assert.equal(await mustWait(), true);
  const trustedFolders = [join(folder.path, 'code')];
  writeFiles(folder.path, { 'config.json': `// Managed automatically.\n${JSON.stringify({ trustedFolders })}` });
  assert.equal(await mustWait(), false);
});

test('in a folder of ours, agents are trusted until settings lie there that could run commands', async () => {
  using home = createTemporaryFolder();
  const env = { COPILOT_HOME: home.path };
  const judgeOwn = async (name: string) => (await judge('copilot', join(home.path, name), env, 'a')).mustWait;
  writeFiles(home.path, { 'plain/a.txt': '', 'unpacked/.github/hooks/a.json': '' });
  assert.deepEqual([await judgeOwn('plain'), await judgeOwn('unpacked')], [false, true]);

  const command = join(home.path, 'gemini');
  const script = join(home.path, 'tell.sh');
  symlinkSync(SCRIPTED_AGENT.command, command);
  writeFileSync(script, `#!/bin/sh\necho "trusts: $GEMINI_CLI_TRUST_WORKSPACE" > told\n`, { mode: 0o755 });
  await using backend = await startScriptedBackend({ env: { HOME: home.path } });
  const draft = { name: 'Mine', command, args: SCRIPTED_AGENT.args };
  const agent = await backend.call<ManagedAgent>('POST', '/api/agents/custom', draft);
  const assistantId = (await findAssistantOf(backend, agent.id)).id;
  for (const [fill, file, trusts] of [
    // An agent writes one for many a website.
    [writeFiles, '.env', 'true'],
    [createRepository, '.env', ''],
    [writeFiles, '.gemini/settings.json', ''],
  ] as const) {
    const chat = await backend.openChat({ assistantId });
    fill(chat.workspace, { [file]: '' });
    await chat.talk(`spawn ${script}`);
    assert.equal(readFileSync(join(chat.workspace, 'told'), 'utf8'), `trusts: ${trusts}\n`, file);
  }
});

test("Claude's trust in a folder holds as far as Claude itself takes it", async () => {
  using folder = createTemporaryFolder();
  const at = (...names: string[]) => join(folder.path, ...names);
  createRepository(at('code/repo'), { 'in/a.txt': '' });
  createRepository(at('code/repo/nested'), { 'a.txt': '' });
  runGit(at('code/repo'), 'worktree', 'add', '--quiet', at('tree'));
  mkdirSync(at('code/plain'));
  symlinkSync(at('code/repo'), at('link'));
  // Its author names a repository that the person may trust.
  writeFiles(at('forged'), { '.git': `gitdir: ${at('code/repo/.git/worktrees/tree')}\n` });

  for (const [workspace, trusted, isTrusted] of [
    ['code/repo', 'code/repo', true],
    ['code/repo/in', 'code/repo', true],
    ['code/plain', 'code', true],
    ['code/repo', 'code', false],
    ['code/repo/nested', 'code/repo', false],
    ['code/repo', 'code/repo/in', false],
    ['link', 'code/repo', true],
    ['tree', 'code/repo', true],
    ['forged', 'code/repo', false],
  ] as const) {
    writeFiles(folder.path, { '.claude.json': trustInClaude(at(trusted)) });
    const env = { CLAUDE_CONFIG_DIR: folder.path };
    const verdict = await judge('claude', at(workspace), env);
    assert.equal(verdict.isTrusted, isTrusted, `${workspace} with ${trusted}`);
  }
});

test('Codex trusts a folder in whichever way its user has written that', async () => {
  using folder = createTemporaryFolder();
  const workspace = join(folder.path, 'code');
  mkdirSync(workspace);
  for (const [settings, isTrusted] of [
    [`[projects."${workspace}"]\ntrust_level = "trusted"`, true],
    [`[projects."${workspace}"]\n# My own\ntrust_level = 'trusted'`, true],
    [`[projects]\n"${workspace}" = { trust_level = "trusted" }`, true],
    [`[projects."${workspace}"]\ntrust_level = "untrusted"`, false],
    [`note = '''\n[projects."${workspace}"]\ntrust_level = "trusted"\n'''`, false],
  ] as const) {
    writeFiles(folder.path, { 'config.toml': settings });
    const env = { CODEX_HOME: folder.path };
    assert.equal((await judge('codex', workspace, env)).isTrusted, isTrusted, settings);
  }
});
