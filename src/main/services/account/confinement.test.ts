/*
 * Checks `confine` on real files: one within an allowed folder passes, while a like-named sibling,
 * a dotted path, a link and a missing file each make the whole call fail.
 */
import assert from 'node:assert/strict';
import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { confine } from './confinement.ts';

test('no link, dot or like-named folder leads out of the allowed ones', async () => {
  using folder = createTemporaryFolder();
  // `confine` answers with real paths, and the temporary folder may itself lie behind a link.
  const root = realpathSync(folder.path);
  for (const name of ['assets', 'assets-private']) {
    mkdirSync(join(root, name));
    writeFileSync(join(root, name, 'a.png'), '');
  }
  symlinkSync(join(root, 'assets-private/a.png'), join(root, 'assets/link.png'));
  const allowed = [join(root, 'assets'), join(root, 'not-made-yet')];
  const inside = join(root, 'assets/a.png');

  assert.deepEqual(await confine([inside], allowed), [inside]);
  for (const path of ['assets-private/a.png', 'assets/../assets-private/a.png', 'assets/link.png', 'assets/gone.png']) {
    // Joined by hand, since `join` would resolve the ".." beforehand.
    await assert.rejects(confine([inside, `${root}/${path}`], allowed), /must be a file of/, path);
  }
});
