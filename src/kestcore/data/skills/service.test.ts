/*
 * Checks how skills are found, chosen and copied, with real files in temporary folders. The first
 * two tests go through the HTTP interface of a whole backend; the others call the service
 * directly, to reach what a session or a fork gets.
 */
import assert from 'node:assert/strict';
import { lstatSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import type { SkillInfo } from '../../../common/records/skill.ts';
import { openDatabase } from '../../base/database/open.ts';
import { createSkillService } from './service.ts';

test('a skill put into the skills folder is listed at once, and broken ones are passed over', async () => {
  await using backend = await startTestBackend();
  const list = () => backend.call<SkillInfo[]>('GET', '/api/skills');
  const builtin = await list();
  // `every` is also true of an empty list, hence the check of the length.
  assert.ok(builtin.length > 0 && builtin.every((skill) => skill.source === 'builtin' && skill.description));

  // Only the first is a skill, despite its byte order mark and Windows line ends. The others have
  // invalid YAML, front matter that does not start at the top, no SKILL.md, or are no folder at
  // all.
  writeFiles(join(backend.dataDir, 'skills'), {
    'folder/SKILL.md':
      '\uFEFF---\r\nname: report\r\ndescription: >\r\n  Two\r\n  lines\r\nauto_inject: true\r\n---\r\nText',
    'bad-yaml/SKILL.md': '---\nname: [\n---\n',
    'no-front-matter/SKILL.md': 'Text\n---\nname: late\n---\n',
    'no-skill/notes.md': '',
    'stray-file': '',
  });
  const location = join(backend.dataDir, 'skills/folder/SKILL.md');
  // The folded `>` text joins its lines with a space. `auto_inject` is true in the file but false
  // here, since it counts only for built-in skills.
  assert.deepEqual(
    (await list()).filter((skill) => skill.source === 'custom'),
    [{ name: 'report', description: 'Two lines', location, source: 'custom', is_auto_inject: false }],
  );
});

test('a skill whose front matter names its folder is listed, also where the path has backslashes', async () => {
  await using backend = await startTestBackend();
  // Inside double quotes, YAML reads `\U` as the start of an escape with eight hex digits. Filling
  // in the folder before parsing would therefore break this front matter.
  writeFiles(join(backend.dataDir, 'skills'), {
    'in\\Users/SKILL.md': `---\nname: talker\ncommand: "\${CLAUDE_SKILL_DIR}/talk.sh"\n---\n`,
  });
  const skills = await backend.call<SkillInfo[]>('GET', '/api/skills');
  assert.ok(skills.some(({ name }) => name === 'talker'));
});

test('a session gets the auto-injected skills that are not switched off, and the enabled ones', async () => {
  using folder = createTemporaryFolder();
  writeFiles(folder.path, {
    'builtin/auto/SKILL.md': '---\nauto_inject: true\n---\nAuto',
    'builtin/own/SKILL.md': '---\n---\nReplaced',
    'skills/own/SKILL.md': '---\n---\nOwn\n---\nrule',
  });
  using cleanUp = new DisposableStack();
  const database = openDatabase(folder.path, false);
  // Disposal runs in reverse order, so the database is closed before its folder is deleted.
  cleanUp.defer(database.close);
  const skills = createSkillService(database, folder.path, join(folder.path, 'builtin'));
  // The third case shows that names are compared and never used as paths, that the user's "own"
  // hides the built-in one, and that a later `---` stays in the text. In the last, enabling a
  // skill outweighs switching it off.
  for (const [choice, expected] of [
    [{}, ['Auto']],
    [{ disabledBuiltin: ['auto'] }, []],
    [{ enabled: ['own', 'unknown', '../builtin/own'] }, ['Auto', 'Own\n---\nrule']],
    [{ enabled: ['auto'], disabledBuiltin: ['auto'] }, ['Auto']],
  ] as const) {
    assert.deepEqual(
      (await skills.forSession(choice)).map(({ text }) => text),
      expected,
    );
  }
});

test("a conversation's copy of a skill keeps a link that leads nowhere, and so does a fork's", async () => {
  using folder = createTemporaryFolder();
  writeFiles(folder.path, { 'skills/own/SKILL.md': '---\n---\nOwn' });
  // The link points to itself, so following it fails; copying has to take it as it is.
  symlinkSync('loop', join(folder.path, 'skills/own/loop'));
  using cleanUp = new DisposableStack();
  const database = openDatabase(folder.path, false);
  cleanUp.defer(database.close);
  const skills = createSkillService(database, folder.path);
  await skills.keepCopies('a', ['own']);
  skills.inheritCopies('a', 'b');
  const [copy] = await skills.findAll('b', ['own']);
  // `lstatSync` looks at the link itself, where `statSync` would try to follow it and throw.
  assert.ok(lstatSync(join(copy?.folder ?? '', 'loop')).isSymbolicLink());
});
