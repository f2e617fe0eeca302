import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { isExcluded, readExclusions } from './exclusions.ts';
import { listWorkspaceFiles } from './listing.ts';

const REPOSITORY = { '.gitignore': 'build/\n/packages/*/gen/\n/scratch/', '.git/info/exclude': 'own/' };
const FOLDERS = ['build', 'gen', 'own', 'src'];

for (const { name, above, project, found } of [
  { name: 'a package has the rules of its repository', above: REPOSITORY, project: 'packages/a', found: ['src'] },
  { name: 'a project that its repository ignores is shown', above: REPOSITORY, project: 'scratch/a', found: FOLDERS },
  { name: 'without a repository no rules come from above', above: { '.gitignore': '*' }, project: 'a', found: FOLDERS },
]) {
  test(name, async () => {
    using folder = createTemporaryFolder();
    const root = join(folder.path, project);
    writeFiles(folder.path, above);
    writeFiles(root, Object.fromEntries(FOLDERS.map((each) => [`${each}/file`, ''])));

    const exclusions = await readExclusions(root, root);
    const shown = FOLDERS.filter((each) => !isExcluded(root, each, true, exclusions));
    const listed = await listWorkspaceFiles(root, new AbortController().signal);
    assert.deepEqual([shown, listed.map(({ relative_path }) => relative_path.split('/')[0]).sort()], [found, found]);
  });
}
