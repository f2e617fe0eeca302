/*
 * Runs the skill file service against real folders on disk. One shared tree, built when the module
 * loads and removed after the last test, holds a skill with a nested folder, a secret beside it,
 * and two links, of which one leads out. The refusals for size and content use a folder of their
 * own.
 */
import assert from 'node:assert/strict';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { createSkillFileService } from './skill-files.ts';

const folder = createTemporaryFolder();
after(folder.remove);
writeFiles(folder.path, { secret: '', 's/SKILL.md': 'Text', 's/b.md': '', 's/z/SKILL.md': '', 's/z/a': '' });
const skill = join(folder.path, 's');
symlinkSync('../secret', join(skill, 'out'));
symlinkSync('SKILL.md', join(skill, 'in'));
const files = createSkillFileService();

test('the tree has SKILL.md first, then folders, and no links', async () => {
  // The last segment is matched without regard to case and dropped, so this location means the
  // folder s.
  const tree = await files.list(join(skill, 'skill.MD'));
  const paths = tree.flatMap((node) => [node, ...(node.children ?? [])]).map(({ relativePath }) => relativePath);
  assert.deepEqual(paths, ['SKILL.md', 'z', 'z/a', 'z/SKILL.md', 'b.md']);
});

test('only what lies inside the skill can be read', async () => {
  assert.equal(await files.read(skill, 'in'), 'Text');
  await assert.rejects(files.read('s', 'SKILL.md'), /must be absolute/);
  for (const path of ['', '/etc/hosts', 'C:\\a']) await assert.rejects(files.read(skill, path), /must be relative/);
  await assert.rejects(files.read(skill, 'z/../../secret'), /is outside/);
  await assert.rejects(files.read(skill, 'out'), /resolves outside/);
});

test('a file that would freeze the window is refused', async () => {
  using other = createTemporaryFolder();
  // The text has 5 × 500,000 = 2,500,000 bytes, above the limit of 2,097,152; the font is small
  // and fails by its zero bytes.
  writeFiles(other.path, { 'font.ttf': '\0\x01\0\0', 'long.txt': 'Word '.repeat(500_000) });
  await assert.rejects(files.read(other.path, 'font.ttf'), /not text/);
  await assert.rejects(files.read(other.path, 'long.txt'), /too large/);
});
