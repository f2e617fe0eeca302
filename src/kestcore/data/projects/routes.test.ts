import assert from 'node:assert/strict';
import { existsSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { openProject } from '../../../../test/support/projects.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import type { Project } from '../../../common/records/project.ts';

const backend = await startTestBackend();
const folder = createTemporaryFolder();
const at = (path: string) => join(folder.path, path);
writeFiles(folder.path, { 'work/src/a.txt': '', 'docs #1/b.txt': '', 'work-too/c.txt': '' });
symlinkSync(at('work'), at('alias'));
symlinkSync(at('work-too'), at('work/out'));
const project = await openProject(backend, at('work'));
after(() => backend.stop().then(folder.remove));

test('a folder is attached once, beside the others, and detached without being touched', async () => {
  const { pe_id } = await project.attach(at('docs #1'), 'Docs');
  const listNames = async () =>
    (await backend.call<Project>('GET', project.url)).explorer.entries.map((entry) => entry.display_name);
  assert.deepEqual(await listNames(), ['work', 'Docs']);
  for (const [path, code] of [
    ['alias', 'project_explorer_duplicate'],
    ['work/src', 'project_explorer_overlap'],
    ['', 'project_explorer_overlap'],
    ['missing', 'WORKSPACE_PATH_UNAVAILABLE'],
  ] as const) {
    await assert.rejects(project.attach(at(path)), { code });
  }
  await assert.rejects(backend.call('DELETE', `${project.url}/folders/${project.ref().pe_id}`), { status: 400 });
  await backend.call('DELETE', `${project.url}/folders/${pe_id}`);
  assert.deepEqual(await listNames(), ['work']);
  assert.ok(existsSync(at('docs #1/b.txt')));
});

test('only a local path that really lies in the project becomes a project reference', async () => {
  for (const [path, inside] of [
    ['alias/src/a.txt', 'src/a.txt'],
    ['work/not-yet.txt', 'not-yet.txt'],
    ['work-too/c.txt', undefined],
    ['work/out/c.txt', undefined],
  ] as const) {
    const file = { kind: 'local', path: at(path) };
    assert.deepEqual(await backend.call('POST', `${project.url}/resolve-ref`, { file }), {
      file: inside ? { kind: 'project', ...project.ref(inside) } : file,
    });
  }
});
