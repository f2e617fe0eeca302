import assert from 'node:assert/strict';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder, writeFiles } from '../../../../../test/support/temporary-folder.ts';
import { locate } from '../tools/workspace.ts';
import { needsPermission } from './permissions.ts';

test('"auto_edit" asks before an edit of what starts programs in the home folder', async (t) => {
  using folder = createTemporaryFolder();
  const home = join(folder.path, 'home');
  writeFiles(home, { '.config/project/a.txt': '' });
  const { HOME } = process.env;
  process.env.HOME = home;
  t.after(() => {
    process.env.HOME = HOME;
  });

  for (const [workspace, path, isAsked] of [
    [home, '.bashrc', true],
    [home, '.config/autostart/a.desktop', true],
    [dirname(home), 'home/.gitconfig', true],
    [home, 'project/.env', false],
    [join(home, '.config/project'), 'a.txt', false],
  ] as const) {
    const { place } = await locate(workspace, path);
    const entries = [{ type: 'mode', mode: 'auto_edit' }] as const;
    assert.equal(await needsPermission({ type: 'edit', ...place }, entries), isAsked, `${path} in ${workspace}`);
  }
});
