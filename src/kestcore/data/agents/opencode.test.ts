import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { findOpenCodeVariables } from './opencode.ts';

test("OpenCode is made to ask unless the person's own settings hold permissions, and starts no subagent that could ask", async () => {
  for (const [settings, expected] of [
    ['{}', ['ask', 'deny']],
    ['{\n  // "permission": "allow"\n}', ['ask', 'deny']],
    ['{ "agent": { "plan": { "permission": { "edit": "deny" } } } }', ['ask', 'deny']],
    ['{ "permission": { "bash": "allow" }, }', [undefined, 'deny']],
    ['{ "permission": { "*": "allow", "bash": { "git push *": "ask" } } }', [undefined, 'deny']],
    ['{ "permission": "allow", "agent": { "general": { "permission": { "bash": "ask" } } } }', [undefined, 'deny']],
    ['{ "permission": "allow", "agent": { "plan": { "permission": { "bash": "ask" } } } }', [undefined, undefined]],
    ['{ "permission": { "*": "allow", "bash": { "git push *": "deny" } } }', [undefined, undefined]],
  ] as const) {
    using folder = createTemporaryFolder();
    writeFiles(folder.path, { 'opencode/opencode.jsonc': settings });
    process.env.XDG_CONFIG_HOME = folder.path;
    const { OPENCODE_CONFIG_CONTENT = '' } = await findOpenCodeVariables('/project');
    const { permission } = JSON.parse(OPENCODE_CONFIG_CONTENT);
    assert.deepEqual([permission?.['*'], permission?.task], expected, settings);
  }
});

test('OpenCode reviews in the chat itself, where it can ask, unless the person has a review of their own', async () => {
  for (const [files, expected] of [
    [{}, true],
    [{ 'opencode/opencode.json': '{ "command": { "review": { "template": "Look closely" } } }' }, false],
    [{ 'opencode/commands/review.md': 'Look closely' }, false],
    [{ '.opencode/commands/review.md': 'Look closely' }, false],
  ] as const) {
    using folder = createTemporaryFolder();
    writeFiles(folder.path, files);
    Object.assign(process.env, { HOME: folder.path, XDG_CONFIG_HOME: folder.path });
    const { OPENCODE_CONFIG_CONTENT = '' } = await findOpenCodeVariables('/project');
    assert.equal('command' in JSON.parse(OPENCODE_CONFIG_CONTENT), expected);
  }
});

test('OpenCode gets the instructions of the whole repository, and none twice', async () => {
  using folder = createTemporaryFolder();
  writeFiles(folder.path, { 'AGENTS.md': '', 'own/.git/HEAD': '', 'own/AGENTS.md': '', 'own/app/CLAUDE.md': '' });
  const { OPENCODE_CONFIG_CONTENT = '' } = await findOpenCodeVariables(join(folder.path, 'own/app'));
  const expected = ['own/app/AGENTS.md', 'own/AGENTS.md'].map((path) => join(folder.path, path));
  assert.deepEqual(JSON.parse(OPENCODE_CONFIG_CONTENT).instructions, expected);
});
