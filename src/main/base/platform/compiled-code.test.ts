/*
 * Builds a cache that mirrors a folder of installed versions, runs the clearing as version 1.3.0,
 * and checks which entries survive.
 */
import assert from 'node:assert/strict';
import { globSync, mkdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { clearCompiledCode } from './compiled-code.ts';

test('the compiled code of versions that are gone is cleared, and that of installed or late ones is kept', async () => {
  using folder = createTemporaryFolder();
  const [cache, programs] = [join(folder.path, 'compiled'), join(folder.path, 'opt')];
  const add = (name: string, ageDays = 30) => {
    const path = join(cache, programs, name);
    mkdirSync(join(path, 'v24'), { recursive: true });
    // Must follow `mkdirSync`, since creating `v24` inside renews the folder's modification time.
    utimesSync(path, new Date(), new Date(Date.now() - ageDays * 24 * 3_600_000));
  };
  for (const name of ['1.0.0', '1.1.0', '1.3.0']) add(name);
  // Not installed, but one day old and so within the seven days of grace; 1.0.0, at 30 days, is
  // not.
  add('1.2.0', 1);
  for (const name of ['1.1.0', '1.3.0']) mkdirSync(join(programs, name), { recursive: true });
  // As before each copy had its own place.
  mkdirSync(join(cache, 'v22'));
  utimesSync(join(cache, 'v22'), 0, 0);

  // The walk climbs from `programs` to the root of the file system, where the cache folder itself
  // is looked through and `v22` is found.
  await clearCompiledCode(cache, join(programs, '1.3.0'));
  assert.deepEqual(globSync('*', { cwd: join(cache, programs) }).sort(), ['1.1.0', '1.2.0', '1.3.0']);
  assert.equal(globSync('v22', { cwd: cache }).length, 0);
});
