/*
 * Checks both outcomes for the shared cache folder: claimed when it is free, avoided when others
 * can write to it.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { keepCodeCachePrivate } from './code-cache.ts';

test('what we start runs no code that another user of the machine could have left', (t) => {
  using folder = createTemporaryFolder();
  const { TMPDIR, NODE_COMPILE_CACHE } = process.env;
  t.after(() => Object.assign(process.env, { TMPDIR, NODE_COMPILE_CACHE }));
  const keepIn = (name: string) => {
    // `tmpdir` reads the variable at each call, so every case gets its own temporary folder.
    process.env.TMPDIR = join(folder.path, name);
    delete process.env.NODE_COMPILE_CACHE;
    keepCodeCachePrivate();
    return process.env.NODE_COMPILE_CACHE;
  };
  mkdirSync(join(folder.path, 'free'));
  assert.equal(keepIn('free'), undefined);
  assert.equal(statSync(join(folder.path, 'free/node-compile-cache')).mode & 0o777, 0o700);

  mkdirSync(join(folder.path, 'taken/node-compile-cache'), { recursive: true });
  // Set separately, because the umask would take bits from a mode given to `mkdirSync`. The write
  // bits for group and others (0o777 & 0o022) are what makes the folder unfit.
  chmodSync(join(folder.path, 'taken/node-compile-cache'), 0o777);
  assert.match(keepIn('taken') ?? '', /\.cache/);
});
