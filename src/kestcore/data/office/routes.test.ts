/*
 * Drives the preview routes through a running backend, with workbooks in a temporary folder.
 * Several tests open a preview, overwrite the watched file and ask for the document with the
 * version they know; where they ask again, the etag of one answer is the next version to ask with.
 * Backend and folder are shared, so each test uses file names of its own.
 */
import assert from 'node:assert/strict';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { pack, packWorkbook } from '../../../../test/support/office-files.ts';
import { readSampleDocument } from '../../../../test/support/preview-page.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { repackDocument } from './repack.ts';

const backend = await startTestBackend();
const folder = createTemporaryFolder();
// The folder goes last, also when stopping fails, since the previews watch it.
after(() => backend.stop().finally(folder.remove));

const act = (action: 'start' | 'stop', body: object) =>
  backend.call<{ url: string }>('POST', `/api/excel-preview/${action}`, body);

/**
 * Starts a preview of a sample workbook and takes its address apart: proxied is the path through
 * the backend, origin the server's own port, and query holds the key.
 */
async function show(name: string) {
  writeFiles(folder.path, { [name]: readSampleDocument('sales.xlsx') });
  const request = { file: { kind: 'local', path: join(folder.path, name) } };
  const [, proxied = '', port, query] =
    /^(\/api\/office-watch-proxy\/(\d+))\/(.*)$/.exec((await act('start', request)).url) ?? [];
  return { request, proxied, origin: `http://127.0.0.1:${port}`, query };
}

test('a preview is served until its last view has gone, and only to those who know its address', async () => {
  const { request, proxied, origin, query } = await show('shared.xlsx');
  await act('start', request);
  // Two starts count two users, so this stop leaves one and the server goes on.
  await act('stop', request);
  assert.equal((await fetch(`${origin}/${query}`)).status, 200);
  // Straight at the port the key is required. Through the proxy it is not, but there only the
  // ports of previews are found.
  assert.equal((await fetch(`${origin}/?after=0`)).status, 403);
  assert.equal((await backend.request(proxied)).status, 200);
  assert.equal((await backend.request(`/api/ppt-proxy/${new URL(backend.url).port}/`)).status, 403);

  await act('stop', request);
  await assert.rejects(fetch(`${origin}/${query}`));
  assert.equal((await backend.request(proxied)).status, 403);
});

test('the page’s wait ends with the next version, and a broken one is told without harm', async () => {
  const { proxied } = await show('live.xlsx');
  let version = '0';
  for (const [bytes, status, expected] of [
    [undefined, 200, /background:#DDE8F8.*季度报告.*1,234\.50/],
    [Buffer.from('rubbish'), 422, /./],
    [readSampleDocument('sales-changed.xlsx'), 200, /9,876\.00/],
  ] as const) {
    // Asked before the file is written: from the second round on, the version is the one just
    // received, and the answer waits for the change.
    const asking = backend.request(`${proxied}/?after=${version}`);
    if (bytes) writeFiles(folder.path, { 'live.xlsx': bytes });
    const answer = await asking;
    assert.equal(answer.status, status);
    assert.match(await answer.text(), expected);
    version = answer.headers.get('etag') ?? '';
  }
});

test('numbers are written as in the windows’ language, and a formula that nobody has reckoned stands there itself', async () => {
  const { proxied } = await show('unreckoned.xlsx');
  // The callback gets each unpacked part, and here adds a formula with an empty value behind the
  // cell with 1234.5.
  const unreckoned = await repackDocument(readSampleDocument('sales.xlsx'), (part) =>
    Buffer.from(part.toString('latin1').replace('1234.5</v></c>', '$&<c r="C2"><f>SUM(B1:B2)</f><v/></c>'), 'latin1'),
  );
  writeFiles(folder.path, { 'unreckoned.xlsx': unreckoned });
  // Set after the start, since the server asks for the language at each answer.
  await backend.call('PATCH', '/api/settings', { language: 'de-DE' });
  const answer = await backend.request(`${proxied}/?after=0`);
  assert.match(await answer.text(), />1\.234,50<.*>=SUM\(B1:B2\)</);
});

test('the first rows of a large workbook come first, and then the others', async () => {
  const { proxied } = await show('large.xlsx');
  // Long fractions hardly compress, which keeps the file above the 200,000 bytes beyond which a
  // short first answer is given.
  const rows = Array.from({ length: 30_000 }, (_, index) => `<row><c><v>${(index + 1) * Math.PI}</v></c></row>`);
  writeFiles(folder.path, { 'large.xlsx': await packWorkbook(rows.join('')) });
  let version = '0';
  // At eight cells a row, 4,000 cells end at row 500 and 100,000 at row 12,500. The second
  // question carries the etag of the short answer, which is no current version, so it does not
  // wait.
  for (const lastRow of [500, 12_500]) {
    const answer = await backend.request(`${proxied}/?after=${version}`);
    const html = await answer.text();
    assert.ok(html.includes(`<th>${lastRow}</th>`) && !html.includes(`<th>${lastRow + 1}</th>`));
    version = answer.headers.get('etag') ?? '';
  }
});

test('a small document that unpacks without end is refused', async () => {
  const { proxied } = await show('bomb.xlsx');
  // 300 MB of zeros pack small, but exceed the 256 MB that a document may grow.
  const bomb = await pack({ 'xl/worksheets/sheet1.xml': Buffer.alloc(300 * 1024 * 1024) });
  writeFiles(folder.path, { 'bomb.xlsx': bomb });
  assert.equal((await backend.request(`${proxied}/?after=0`)).status, 413);
});

test('a file beyond the workspace, or none, is refused with its code', async () => {
  writeFiles(folder.path, { 'outside.xlsx': '', 'inner/a.txt': '' });
  const workspace = join(folder.path, 'inner');
  // The link's own path lies in the workspace, and only its target does not.
  symlinkSync(join(folder.path, 'outside.xlsx'), join(workspace, 'link.xlsx'));
  for (const [file_path, code] of [
    ['../outside.xlsx', 'PATH_OUTSIDE_SANDBOX'],
    ['link.xlsx', 'PATH_OUTSIDE_SANDBOX'],
    ['none.xlsx', 'FILE_NOT_FOUND'],
  ]) {
    await assert.rejects(act('start', { file_path, workspace }), { code });
  }
});
