import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, renameSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import sharp from 'sharp';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createConversation } from '../../../../test/support/conversations.ts';
import { startServer } from '../../../../test/support/site.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import type { Project } from '../../../common/records/project.ts';
import type { ListedFile, TreeEntry } from './listing.ts';

const backend = await startTestBackend();
after(() => backend.stop());

function post<Answer>(name: string, body: object) {
  return backend.call<Answer>('POST', `/api/fs/${name}`, body);
}

/** A workspace, with a secret lying next to it. */
function createWorkspace(t: TestContext, files: Parameters<typeof writeFiles>[1]) {
  const { path: outside, remove } = createTemporaryFolder();
  t.after(remove);
  const workspace = join(outside, 'work');
  writeFiles(outside, { secret: 'secret' });
  writeFiles(workspace, files);
  return { workspace, outside };
}

async function openProject(workspace: string): Promise<string> {
  const { project_id } = await createConversation(backend, { extra: { workspace } });
  return (await backend.call<Project>('GET', `/api/projects/${project_id}`)).explorer.workspace_pe_id;
}

test('a text is written and read back, and what is no text reads as nothing', async (t) => {
  const { workspace } = createWorkspace(t, { 'bytes.txt': Buffer.from([0x63, 0]) });
  execFileSync('mkfifo', [join(workspace, 'pipe')]);
  const data = '\uFEFF你好\r\n';
  assert.equal(await post('write', { path: 'new/a.md', data, workspace }), true);
  assert.equal(await post('read', { path: join(workspace, 'new/a.md') }), data);
  assert.partialDeepStrictEqual(await post('metadata', { path: join(workspace, 'new/a.md') }), { size: 11 });
  assert.equal(await post('image-base64', { path: 'bytes.txt', workspace }), 'data:text/plain;base64,YwA=');

  for (const path of ['missing', 'new', 'bytes.txt', 'pipe'])
    assert.equal(await post('read', { path, workspace }), null);
  await assert.rejects(post('content', { file: { kind: 'local', path: join(workspace, 'bytes.txt') } }), {
    status: 400,
  });
  await assert.rejects(post('metadata', { path: join(workspace, 'missing') }), { code: 'FILE_NOT_FOUND' });
  await assert.rejects(post('write', { path: 'relative.txt', data }), { status: 400 });
});

test('a text of an older encoding is shown, and saved in that encoding or not at all', async (t) => {
  const toBytes = (text: string) => Buffer.from(text, 'latin1');
  const { workspace } = createWorkspace(t, { 'list.csv': toBytes('Müller;Köln\n') });
  const path = join(workspace, 'list.csv');
  const file = { kind: 'local', path };
  const save = (data: string) => backend.call('PUT', '/api/fs/content', { file, data });
  assert.equal(await post('content', { file }), 'Müller;Köln\n');
  await save('Müller;Düren\n');
  await assert.rejects(save('Müller;東京\n'), { status: 400, message: /which has no "東"/ });
  assert.deepEqual(readFileSync(path), toBytes('Müller;Düren\n'));
});

test('no call leaves its workspace or project folder', async (t) => {
  const { workspace, outside } = createWorkspace(t, { 'a.txt': '' });
  symlinkSync(outside, join(workspace, 'up'));
  symlinkSync(join(outside, 'planted'), join(workspace, 'dangling'));
  const pe_id = await openProject(workspace);

  for (const path of ['../secret', join(outside, 'secret'), 'up/secret', 'dangling', '../work-too/x']) {
    for (const [name, body] of Object.entries({
      read: { path, workspace },
      write: { path, workspace, data: 'overwritten' },
      dir: { dir: path, root: workspace },
      content: { file: { kind: 'project', pe_id, relative_path: path } },
    })) {
      await assert.rejects(post(name, body), { code: 'PATH_OUTSIDE_SANDBOX' }, `${name} ${path}`);
    }
  }
  assert.deepEqual(readdirSync(outside), ['secret', 'work']);
});

test('of two saves over the same version only one succeeds', async (t) => {
  const { workspace } = createWorkspace(t, { 'a.txt': 'first' });
  const file = { kind: 'local', path: join(workspace, 'a.txt') };
  const { last_modified } = await post<{ last_modified: number }>('content/metadata', { file });
  async function save(data: string) {
    const init = {
      method: 'PUT',
      headers: { 'if-match': String(last_modified) },
      body: JSON.stringify({ file, data }),
    };
    return (await backend.request('/api/fs/content', init)).status;
  }
  const statuses = await Promise.all([save('0'), save('1')]);
  assert.deepEqual(statuses.toSorted(), [200, 409]);
  assert.equal(await post('content', { file, encoding: 'utf8' }), String(statuses.indexOf(200)));

  file.path = join(workspace, 'renamed/a.txt');
  assert.equal(await save('2'), 409);
  assert.deepEqual(readdirSync(workspace), ['a.txt']);
});

test('a save does not bring back the folder of a project that was moved away', async (t) => {
  const { workspace } = createWorkspace(t, { 'src/a.txt': 'first' });
  const file = { kind: 'project', pe_id: await openProject(workspace), relative_path: 'src/a.txt' };
  renameSync(workspace, `${workspace}-moved`);
  await assert.rejects(backend.call('PUT', '/api/fs/content', { file, data: 'mine' }), {
    code: 'WORKSPACE_PATH_UNAVAILABLE',
  });
  assert.equal(existsSync(workspace), false);
});

test('a folder is listed whole, and what lies below it as far as is cheap', async (t) => {
  const many = Object.fromEntries(Array.from({ length: 600 }, (_, index) => [`wide/${index}`, '']));
  const { workspace } = createWorkspace(t, { 'a.md': '', 'docs/b.md': '', ...many });
  symlinkSync(workspace, join(workspace, 'loop'));
  const list = (dir: string) => post<TreeEntry[]>('dir', { dir, root: dir });

  assert.deepEqual(
    (await list(workspace)).map(({ name, is_dir, children }) => [name, is_dir, children?.map((c) => c.relative_path)]),
    [
      ['docs', true, ['docs/b.md']],
      ['loop', true, undefined],
      ['wide', true, undefined],
      ['a.md', false, undefined],
    ],
  );
  assert.equal((await list(join(workspace, 'wide'))).length, 600);
  await assert.rejects(list(join(workspace, 'missing')), { code: 'FILE_NOT_FOUND' });
});

test('the files to mention leave out what Git ignores', async (t) => {
  const empty = ['...', 'a.log', 'dist/x.js', 'node_modules/x.js', 'src/a.ts', 'src/keep.log', 'src/b.log', 'src/own'];
  const { workspace } = createWorkspace(t, {
    ...Object.fromEntries(empty.map((name) => [name, ''])),
    '.gitignore': '*.log\n/dist/\n.gitignore',
    'src/.gitignore': '!keep.log\n/own',
  });
  symlinkSync(workspace, join(workspace, 'loop'));
  const files = await post<ListedFile[]>('list', { root: workspace });
  assert.deepEqual(files.map((file) => file.relative_path).sort(), ['...', 'src/a.ts', 'src/keep.log']);
  assert.ok(files.every((file) => file.full_path === join(workspace, file.relative_path)));
});

test('a file is streamed whole or by range, and cannot run scripts', async (t) => {
  const { workspace } = createWorkspace(t, { 'a b.html': '0123456789' });
  const query = new URLSearchParams({
    kind: 'project',
    pe_id: await openProject(workspace),
    relative_path: 'a b.html',
  });
  const get = (range: string) => backend.request(`/api/fs/stream?${query}`, { headers: { range } });
  for (const [range, ...expected] of [
    ['', 200, null, '0123456789'],
    ['bytes=2-4', 206, 'bytes 2-4/10', '234'],
    ['bytes=8-99', 206, 'bytes 8-9/10', '89'],
    ['bytes=-3', 206, 'bytes 7-9/10', '789'],
    ['bytes=10-', 416, 'bytes */10', ''],
  ] as const) {
    const response = await get(range);
    assert.deepEqual([response.status, response.headers.get('content-range'), await response.text()], expected);
  }
  const { headers } = await get('');
  assert.deepEqual([headers.get('content-type'), headers.get('content-security-policy')], ['text/html', 'sandbox']);
  assert.equal(await (await backend.request(`/api/fs/stream/a%20b.html?${query}`)).text(), '0123456789');
});

test('who loads a file that is cut meanwhile does not wait for the rest', { timeout: 20_000 }, async (t) => {
  const { workspace } = createWorkspace(t, { 'film.mp4': '' });
  const path = join(workspace, 'film.mp4');
  // More than the system holds ready for a reader.
  truncateSync(path, 100_000_000);
  const response = await backend.request(`/api/fs/stream?${new URLSearchParams({ kind: 'local', path })}`);
  truncateSync(path, 1);
  await assert.rejects(response.arrayBuffer());
});

test('a thumbnail of a large photo is small and upright, and of what cannot be drawn comes the file', async (t) => {
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const photo = sharp({ create: { width: 1_200, height: 900, channels: 3, background: 'grey', noise } });
  const odd = Buffer.alloc(300_000, 'BM');
  const { workspace } = createWorkspace(t, {
    'photo.jpg': await photo.withMetadata({ orientation: 6 }).jpeg().toBuffer(),
    'odd.bmp': odd,
  });
  const get = async (name: string) => {
    const query = new URLSearchParams({ kind: 'local', path: join(workspace, name) });
    const response = await backend.request(`/api/fs/thumbnail?${query}`);
    return Buffer.from(await response.arrayBuffer());
  };
  const { width, height } = await sharp(await get('photo.jpg')).metadata();
  assert.deepEqual([width, height], [200, 267]);
  assert.deepEqual(await get('odd.bmp'), odd);

  // Somebody saves the photo anew while it is drawn.
  const large = await photo.resize(4_000, 3_000).jpeg().toBuffer();
  for (let delayMs = 0; delayMs < 100; delayMs += 5) {
    writeFileSync(join(workspace, 'photo.jpg'), large);
    const drawing = get('photo.jpg').catch(() => {});
    await setTimeout(delayMs);
    truncateSync(join(workspace, 'photo.jpg'));
    await drawing;
  }
  assert.deepEqual(await get('odd.bmp'), odd);
});

test('copying into a project replaces nothing and leaves no half of a folder', async (t) => {
  const { workspace, outside } = createWorkspace(t, { secret: 'mine' });
  writeFiles(outside, { 'docs/a.md': 'new', 'half/a.md': '' });
  // A pipe can't be copied.
  execFileSync('mkfifo', [join(outside, 'half/pipe')]);
  const answer = await post('copy', {
    file_paths: ['secret', 'docs', 'half'].map((name) => join(outside, name)),
    target: { pe_id: await openProject(workspace), relative_path: '' },
  });
  assert.partialDeepStrictEqual(answer, {
    copied_files: [join(workspace, 'docs')],
    failed_files: [{ path: join(outside, 'secret') }, { path: join(outside, 'half') }],
  });
  assert.deepEqual(readdirSync(workspace), ['docs', 'secret']);
  assert.deepEqual(
    ['secret', 'docs/a.md'].map((name) => readFileSync(join(workspace, name), 'utf8')),
    ['mine', 'new'],
  );
});

test('only images of a bearable size are fetched, and only from the web', async () => {
  using site = await startServer(({ url }, response) => {
    response.setHeader('content-type', url === '/page' ? 'text/html' : 'image/png');
    response.end(url === '/huge' ? Buffer.alloc(11 * 1024 * 1024) : 'abc');
  });
  const origin = `http://127.0.0.1:${site.port}`;

  assert.equal(await post('fetch-remote-image', { url: `${origin}/a` }), 'data:image/png;base64,YWJj');
  for (const [url, status] of [
    [`${origin}/page`, 502],
    [`${origin}/huge`, 413],
    ['file:///etc/passwd', 400],
  ]) {
    await assert.rejects(post('fetch-remote-image', { url }), { status });
  }
});
