/*
 * Runs replaceFile on real files in a temporary folder and checks what survives: mode, group,
 * symbolic links, and the old content when a write fails. Two cases use a child process, so that
 * the size limit and the loss of root end with it.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  lstatSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../test/support/temporary-folder.ts';
import { replaceFile } from './replace-file.ts';

const onPosix = { skip: process.platform === 'win32' };

test('a file keeps its mode, and links stay links, also one that led nowhere', onPosix, () => {
  using folder = createTemporaryFolder();
  const at = (name: string) => join(folder.path, name);
  writeFileSync(at('run.sh'), 'old');
  chmodSync(at('run.sh'), 0o751);
  symlinkSync('run.sh', at('link'));
  // Its target does not exist yet, so the write has to create new.txt beside the link.
  symlinkSync('new.txt', at('dangling'));

  replaceFile(at('link'), 'changed');
  replaceFile(at('dangling'), 'made');
  assert.deepEqual([readFileSync(at('run.sh'), 'utf8'), readFileSync(at('new.txt'), 'utf8')], ['changed', 'made']);
  assert.equal(statSync(at('run.sh')).mode & 0o777, 0o751);
  // lstat looks at the link itself; a plain file put in its place would fail here.
  assert.ok(lstatSync(at('link')).isSymbolicLink() && lstatSync(at('dangling')).isSymbolicLink());
});

test('a write that fails half-way leaves the old content and nothing else', onPosix, () => {
  using folder = createTemporaryFolder();
  const path = join(folder.path, 'notes.txt');
  writeFileSync(path, 'old');
  // 100,000 bytes exceed eight blocks, whether the shell counts 512 or 1,024 bytes to a block.
  const script = `
    const { replaceFile } = await import(${JSON.stringify(import.meta.resolve('./replace-file.ts'))});
    replaceFile(${JSON.stringify(path)}, 'x'.repeat(100_000));`;
  // A limit on the size of files fails a write just as a full disk does.
  const { stderr } = spawnSync('sh', ['-c', 'ulimit -f 8; exec "$0" -e "$1"', process.execPath, script]);

  // Without this, a child that failed before writing would pass the next check too.
  assert.match(String(stderr), /EFBIG/);
  assert.deepEqual([readdirSync(folder.path), readFileSync(path, 'utf8')], [['notes.txt'], 'old']);
});

test("a colleague's file stays with its group", {
  skip: process.getuid?.() !== 0 && 'only root can be two people',
}, () => {
  using folder = createTemporaryFolder();
  const path = join(folder.path, 'plan.txt');
  const [colleague, me, group] = [2001, 2002, 2003];
  // Lets the second user create files here as well.
  chmodSync(folder.path, 0o777);
  writeFileSync(path, 'old');
  chownSync(path, colleague, group);
  chmodSync(path, 0o664);
  // Groups are set before the user, since setuid gives up the right to change them. A new file
  // would normally get group 2002, so 2003 has to be carried over.
  const script = `
    const { replaceFile } = await import(${JSON.stringify(import.meta.resolve('./replace-file.ts'))});
    process.setgroups([${group}]);
    process.setgid(${me});
    process.setuid(${me});
    replaceFile(${JSON.stringify(path)}, 'new');`;
  const { stderr } = spawnSync(process.execPath, ['--input-type=module', '--eval', script]);

  const { gid, mode } = statSync(path);
  assert.deepEqual([readFileSync(path, 'utf8'), gid, mode & 0o777], ['new', group, 0o664], String(stderr));
});
