/*
 * Imports skills from folders, single files and zip archives into a real backend, and checks the
 * reply, the history and the files on disk. Most cases share one backend; tests that restart it or
 * prepare its data folder start their own. The table of bad archives is built first, and each row
 * becomes a test that must leave an already imported skill untouched.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { ZipFile } from 'yazl';
import { startTestBackend } from '../../../../../test/support/backend.ts';
import { skillFile } from '../../../../../test/support/skills.ts';
import { createTemporaryFolder, writeFiles } from '../../../../../test/support/temporary-folder.ts';
import type { SkillImportRecord, SkillImportResult, SkillInfo } from '../../../../common/records/skill.ts';

const MIB = 1024 ** 2;
const backend = await startTestBackend();
after(() => backend.stop());

/**
 * Sends only a path; the backend reads the source from disk itself.
 */
const importFrom = (skill_path: string, to = backend) =>
  to.call<SkillImportResult>('POST', '/api/skills/import', { skill_path });
/**
 * Leaves out the skills that come with the backend, so that a test sees just what was imported.
 */
const listOwn = async (of = backend) =>
  (await of.call<SkillInfo[]>('GET', '/api/skills')).filter(({ source }) => source === 'custom');
const listHistory = (of = backend) => of.call<SkillImportRecord[]>('GET', '/api/skills/import-history');

/**
 * Entries are regular files unless `modes` says otherwise. Content of up to 100 bytes is stored
 * uncompressed, so that `replaceIn` can find and alter it in the finished archive.
 */
function zip(files: Record<string, string | Buffer>, modes: Record<string, number> = {}): Promise<Buffer> {
  const archive = new ZipFile();
  for (const [path, content] of Object.entries(files)) {
    archive.addBuffer(Buffer.from(content), path, { mode: modes[path] ?? 0o100644, compress: content.length > 100 });
  }
  archive.end();
  return buffer(archive.outputStream);
}

/**
 * Latin-1 maps each byte to one character and back, so binary data survives the round trip. Both
 * texts must be equally long, as `xx/out` and `../out` are, or the offsets inside the archive
 * would no longer fit.
 */
const replaceIn = (bytes: Buffer, from: string, to: string) =>
  Buffer.from(bytes.toString('latin1').replaceAll(from, to), 'latin1');

test('skills come from folders, a SKILL.md and a zip, replace their namesakes whole, and are remembered', async () => {
  using source = createTemporaryFolder();
  // Declared before the backends that use it, because `using` disposes in reverse order: they stop
  // before their data folder is removed.
  using data = createTemporaryFolder();
  await using first = await startTestBackend({ dataDir: data.path });
  // Carries the same skill name as `all/one` but other files, and a second `SKILL.md` in a
  // `__MACOSX` folder that must not count as a skill.
  const newer = { 'repo/SKILL.md': skillFile('C# one', 'New'), 'repo/run.sh': '', '__MACOSX/SKILL.md': '' };
  writeFiles(source.path, {
    'all/one/SKILL.md': skillFile('C# one'),
    'all/one/old.txt': '',
    'all/deep/two/SKILL.md': '---\ndescription: Named by its folder\n---\n',
    'all/three/SKILL.md': '---\ndescription: x\nname: a: b\n---\n',
    'newer.zip': await zip(newer, { 'repo/run.sh': 0o100755 }),
  });

  // One bad skill does not stop the other two. In `name: a: b`, on the third line, the value
  // begins after the six characters of `name: `, hence column 7.
  assert.deepEqual(await importFrom(join(source.path, 'all'), first), {
    skill_names: ['two', 'C# one'],
    failed: [{ source_name: 'three', code: 'SKILL_INVALID_FRONTMATTER', error_path: 'SKILL.md', line: 3, column: 7 }],
  });
  await importFrom(join(source.path, 'newer.zip'), first);
  await importFrom(join(source.path, 'all/deep/two/SKILL.md'), first);
  // The sources are gone before the restart, so what the second backend lists must be its own
  // copy.
  source.remove();
  await first.stop();

  await using second = await startTestBackend({ dataDir: data.path });
  const folder = dirname((await listOwn(second))[0]?.location ?? '');
  // `old.txt` from the first import is missing, which shows that the folder was replaced and not
  // merged.
  assert.deepEqual(readdirSync(folder), ['SKILL.md', 'run.sh']);
  // The owner's execute bit was set in the zip's mode and must survive unpacking.
  assert.ok(statSync(join(folder, 'run.sh')).mode & 0o100);
  // The history has one record for each skill, so the first import left three under the label
  // `all`, and it outlives the restart.
  assert.deepEqual(
    (await listHistory(second)).map(({ source_label, status }) => `${source_label} ${status}`),
    ['all imported', 'all imported', 'all failed', 'newer.zip overwritten', 'SKILL.md overwritten'],
  );
  // The name must be encoded, because a bare `#` would begin the fragment and cut the address
  // short.
  await Promise.all(['C# one', 'two'].map((name) => second.call('DELETE', `/api/skills/${encodeURIComponent(name)}`)));
  assert.deepEqual(await listOwn(second), []);
  await assert.rejects(second.call('DELETE', '/api/skills/skill-creator'), { status: 403 });
  // The encoded slash keeps `../skills` within one path segment, so it reaches the route as a name
  // and must match no skill.
  await assert.rejects(second.call('DELETE', '/api/skills/..%2Fskills'), { status: 404 });
});

/**
 * Has the name of the skill that each test imports first, but another text, so an archive that
 * took effect by mistake would show in the final comparison.
 */
const sound = { 'SKILL.md': skillFile('kept', 'Replaced') };
const bomb = await zip({ ...sound, big: Buffer.alloc(20 * MIB) });
// Overwrites the unpacked size in the last entry of the zip's central directory, which is that of
// `big`: it now claims 10 bytes but unpacks to 20 MiB.
bomb.writeUInt32LE(10, bomb.lastIndexOf('PK\x01\x02') + 24);
/**
 * Each skill has four files of 7 MiB, 28 in all, which is below the limits for a file and for a
 * skill. Only the ten together, 280 MiB, are too much, and being zeros they pack into a small
 * archive.
 */
const manySkills = Object.fromEntries(
  Array.from({ length: 10 }, (_, index) => [
    [`s${index}/SKILL.md`, skillFile(`s${index}`)],
    ...[...'abcd'].map((name) => [`s${index}/${name}`, Buffer.alloc(7 * MIB)]),
  ]).flat(),
);
/**
 * Each file stays under the 8 MiB allowed, but five of them make 35 MiB and pass the total of 32.
 */
const fiveFiles = Object.fromEntries([...'abcde'].map((name) => [name, Buffer.alloc(7 * MIB)]));

// Each row gives the end of the test's name, the archive, and the fields expected in the history
// record; the code's common prefix is added in the test.
for (const [name, archive, fault] of [
  ['names ".."', replaceIn(await zip({ ...sound, 'xx/out': '' }), 'xx/out', '../out'), { error_code: 'INVALID_ZIP' }],
  [
    'holds a link',
    await zip({ ...sound, a: '/etc' }, { a: 0o120777 }),
    { error_code: 'SYMLINK_ENTRY', error_path: 'a' },
  ],
  ['unpacks to more than it claims', bomb, { error_code: 'INVALID_ZIP' }],
  [
    'has a flipped byte',
    replaceIn(await zip({ ...sound, a: 'sound' }), 'sound', 'wound'),
    { error_code: 'INVALID_ZIP' },
  ],
  ['holds many large skills in few bytes', await zip(manySkills), { error_code: 'INVALID_ZIP' }],
  ['is none', Buffer.from('rubbish'), { error_code: 'INVALID_ZIP' }],
  ['has no skill', await zip({ a: '' }), { error_code: 'NO_SKILL_FOUND' }],
  ['names the skill by a path', await zip({ 'SKILL.md': skillFile('../up') }), { error_code: 'INVALID_NAME' }],
  ['takes an official name', await zip({ 'SKILL.md': skillFile('Mermaid') }), { error_code: 'NAME_TAKEN' }],
  ['has too large a file', await zip({ ...sound, a: Buffer.alloc(8 * MIB + 1) }), { error_code: 'FILE_TOO_LARGE' }],
  ['is too large', await zip({ ...sound, ...fiveFiles }), { error_code: 'TOTAL_TOO_LARGE', limit_bytes: 32 * MIB }],
] as const) {
  test(`a zip that ${name} gets its code and changes nothing`, async () => {
    using source = createTemporaryFolder();
    writeFiles(source.path, { 'kept/SKILL.md': skillFile('kept'), 'bad.zip': archive });
    // Imported anew in every round, which replaces the earlier copy, so the list at the end still
    // holds exactly one skill.
    await importFrom(join(source.path, 'kept'));
    const error_code = `SKILL_IMPORT_${fault.error_code}`;
    // A refusal may come as an entry in `failed` or as a rejected call. `Object` returns the error
    // it is given, so both end up as something with a `code`.
    const failure = await importFrom(join(source.path, 'bad.zip')).then(({ failed }) => failed?.[0], Object);
    assert.equal(failure.code, error_code);
    // The history grows with every round, and the newest record stands last.
    assert.partialDeepStrictEqual((await listHistory()).at(-1), { ...fault, error_code, status: 'failed' });
    const texts = (await listOwn()).map(({ location }) => readFileSync(location, 'utf8'));
    assert.deepEqual(texts, [skillFile('kept')]);
  });
}

test('a link in a folder, a missing description and a source that is no skill are refused', async () => {
  using source = createTemporaryFolder();
  writeFiles(source.path, { 'a/SKILL.md': skillFile('a'), 'b/SKILL.md': '---\nname: b\n---\n', 'notes.txt': '' });
  // The link's target exists and lies within the source folder, so it is refused for being a link
  // and not for where it leads.
  symlinkSync('../notes.txt', join(source.path, 'a/link'));
  assert.partialDeepStrictEqual(await importFrom(source.path), {
    failed: [{ code: 'SKILL_IMPORT_SYMLINK_ENTRY', error_path: 'link' }, { code: 'SKILL_INVALID_FRONTMATTER' }],
  });
  // A file that is neither a skill nor an archive, a path that does not exist, and a relative
  // path.
  for (const path of [join(source.path, 'notes.txt'), join(source.path, 'gone'), '.']) {
    await assert.rejects(importFrom(path), { code: 'SKILL_IMPORT_INVALID_SOURCE' });
  }
});

test('an import that was killed at any step leaves the old skill or the new one', async () => {
  using data = createTemporaryFolder();
  // Lays out what a killed import can leave behind, before the backend starts. `half` was still
  // being prepared, `moved-aside` has lost its place in `skills` with nothing put there yet, and
  // `swapped` has its new version in place beside the old one.
  writeFiles(data.path, {
    'skills-in-progress/scratch-1/new/SKILL.md': skillFile('half'),
    'skills-in-progress/replaced/moved-aside/SKILL.md': skillFile('moved-aside', 'Old'),
    'skills-in-progress/replaced/swapped/SKILL.md': skillFile('swapped', 'Old'),
    'skills/swapped/SKILL.md': skillFile('swapped', 'New'),
  });
  await using restarted = await startTestBackend({ dataDir: data.path });
  // The start must drop the half-made skill, put back the old one whose place is empty, and keep
  // the new one where both exist.
  assert.deepEqual(
    (await listOwn(restarted)).map(({ location }) => readFileSync(location, 'utf8')),
    [skillFile('moved-aside', 'Old'), skillFile('swapped', 'New')],
  );
});
