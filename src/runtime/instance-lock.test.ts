import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { acquireInstanceLock } from './instance-lock.ts';
import type { SecondInstance } from './types.ts';

for (const name of ['short', 'too long for a socket address '.repeat(5)]) {
  test(`the second instance hands over its data (folder name of ${name.length} characters)`, async () => {
    using temporary = createTemporaryFolder();
    const folder = join(temporary.path, name);
    const lock = await acquireInstanceLock(folder);
    assert.ok(lock);
    assert.equal(await acquireInstanceLock(folder, { link: 'app://x' }), undefined);

    const instance = await new Promise<SecondInstance>((resolve) => lock.onSecondInstance(resolve));
    assert.deepEqual(instance, {
      args: process.argv.slice(2),
      workingFolder: process.cwd(),
      data: { link: 'app://x' },
    });
    await lock.release();
  });
}

test('a folder on a drive that can hold no socket is locked, too', {
  // Nothing can be made there, which others are told in another way.
  skip: process.platform !== 'linux' || process.getuid?.() !== 0,
}, async () => {
  const lock = await acquireInstanceLock('/sys');
  assert.ok(lock);
  assert.equal(await acquireInstanceLock('/sys'), undefined);
  await lock.release();
});

test('the lock of a killed holder is taken over, by one instance only', async () => {
  using folder = createTemporaryFolder();
  const script = `const { acquireInstanceLock } = await import('${import.meta.resolve('./instance-lock.ts')}');
    await acquireInstanceLock(${JSON.stringify(folder.path)});
    process.kill(process.pid, 'SIGKILL');`;
  await once(spawn(process.execPath, ['--input-type=module', '-e', script]), 'exit');

  const locks = await Promise.all([1, 2, 3].map(() => acquireInstanceLock(folder.path)));
  assert.equal(locks.filter(Boolean).length, 1);
  for (const lock of locks) await lock?.release();
});

test('an instance that comes while the holder quits waits for its end and takes over', async () => {
  using folder = createTemporaryFolder();
  const script = `const { acquireInstanceLock } = await import('${import.meta.resolve('./instance-lock.ts')}');
    (await acquireInstanceLock(${JSON.stringify(folder.path)})).leaveToNext();
    console.log('quitting');
    process.on('exit', () => require('node:fs').writeFileSync(${JSON.stringify(join(folder.path, 'ended'))}, ''));
    setTimeout(() => process.exit(), 500);`;
  await once(spawn(process.execPath, ['-e', `(async () => {${script}})()`]).stdout, 'data');

  const lock = await acquireInstanceLock(folder.path);
  assert.ok(lock);
  assert.ok(existsSync(join(folder.path, 'ended')));
  await lock.release();
});
