import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { basename, dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { createBackendClient } from '../../../../test/support/backend-client.ts';
import { createConversation } from '../../../../test/support/conversations.ts';
import { startScriptedBackend } from '../../../../test/support/scripted-backend.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { startServer } from '../../base/http/server.ts';
import { fileRoutes } from './routes.ts';
import { createFileService } from './service.ts';
import { createUploads } from './uploads.ts';

const FORM_TYPE = { 'content-type': 'multipart/form-data; boundary=b' };
const FORM_START = '--b\r\nContent-Disposition: form-data; name="file"; filename="cut.bin"\r\n\r\n';

const backend = await startScriptedBackend();
after(() => backend.stop());
const uploadsFolder = join(backend.dataDir, 'uploads');

function filesIn(folder: string): string[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => name !== '.incoming');
}

async function upload(name: string, content: string, conversationId?: string): Promise<string> {
  const body = new FormData();
  body.set('file', new File([content], name));
  if (conversationId) body.set('conversation_id', conversationId);
  const answer = JSON.parse(await (await backend.request('/api/fs/upload', { method: 'POST', body })).text());
  assert.equal(answer.success, true, answer.error);
  return answer.data;
}

for (const [sent, stored] of [
  ['报告 1.final.pdf', /^报告 1\.final_kestui_\d{13}\.pdf$/],
  ['../../evil.sh', /^evil_kestui_\d{13}\.sh$/],
  ['.env', /^\.env_kestui_\d{13}$/],
  ['..', /^file_kestui_\d{13}$/],
  [`${'长'.repeat(200)}.txt`, /^长{66}_kestui_\d{13}\.txt$/],
] as const) {
  test(`an upload named "${sent.slice(0, 20)}" is stored under a safe name`, async () => {
    const path = await upload(sent, 'content');
    assert.match(basename(path), stored);
    assert.deepEqual([dirname(path), readFileSync(path, 'utf8')], [uploadsFolder, 'content']);
  });
}

test('uploads of one name at one moment keep their own content', async () => {
  const contents = Array.from({ length: 20 }, (_, index) => 'x'.repeat(index * 50_000));
  const paths = await Promise.all(contents.map((content) => upload('same.txt', content)));
  assert.ok(paths.every((path, index) => readFileSync(path, 'utf8') === contents[index]));
});

test('uploads go to the workspace only when the user wants that', async () => {
  const { id, extra } = await createConversation(backend);
  assert.equal(dirname(await upload('a.txt', '', id)), join(uploadsFolder, id));
  await backend.call('PUT', '/api/settings/client', { 'upload.saveToWorkspace': true });
  assert.equal(dirname(await upload('a.txt', '', id)), join(String(extra.workspace), 'uploads'));
  assert.equal(dirname(await upload('a.txt', '', '../gone')), uploadsFolder);
  await backend.call('PUT', '/api/settings/client', { 'upload.saveToWorkspace': false });
});

test('what was attached to a chat goes with it, unless a fork, another chat, a task or a tool server has it, too', async () => {
  using folder = createTemporaryFolder();
  const [chat, other, third] = [await backend.openChat(), await backend.openChat(), await backend.openChat()];
  const [passport, shared, named, served, unsent] = [
    await upload('my  passport.png', ''),
    await upload('shared.txt', '', chat.id),
    await upload('named.txt', ''),
    await upload('served.db', ''),
    await upload('unsent.txt', '', chat.id),
  ];
  const own = join(folder.path, 'own_kestui_1790000000000.txt');
  writeFileSync(own, '');
  const files = [passport, shared, named, served, own].map((path) => ({ kind: 'upload', path }));
  await chat.talk('say yes', { files });
  await Promise.all([other, third].map((one) => one.talk('say yes', { files: files.slice(1, 2) })));
  const schedule = { kind: 'cron', expr: '0 0 1 1 *', description: '' };
  const task = { name: 'Sum', schedule, prompt: `Add up ${named}`, conversation_id: other.id };
  await backend.call('POST', '/api/cron/jobs', task);
  const transport = { type: 'stdio', command: 'sqlite-server', args: [], env: { DATABASE: served } };
  await backend.call('POST', '/api/mcp/servers', { name: 'sales', transport });

  await chat.call('DELETE', '');
  const kept = [shared, named, served, own];
  assert.deepEqual([passport, unsent, ...kept].filter(existsSync), kept);
  // Each of them still finds the other's rows when it begins to go.
  await Promise.all([other, third].map((one) => one.call('DELETE', '')));
  assert.deepEqual([shared, named].map(existsSync), [false, true]);
});

test('an upload that is aborted leaves no file', async () => {
  const before = filesIn(uploadsFolder);
  const sending = request(`${backend.url}/api/fs/upload`, {
    method: 'POST',
    headers: { ...backend.headers, ...FORM_TYPE },
  });
  sending.write(FORM_START + 'x'.repeat(100_000));
  await waitFor('the first bytes on disk', () => filesIn(uploadsFolder).length > before.length);
  await once(sending.destroy(), 'error');
  await waitFor('the part to go', () => filesIn(uploadsFolder).length === before.length);
  assert.deepEqual(filesIn(uploadsFolder), before);
});

test('a broken form is refused, leaves no file and does not harm the backend', async () => {
  const before = filesIn(uploadsFolder);
  for (const init of [
    { body: '{}' },
    { headers: FORM_TYPE, body: '' },
    { headers: FORM_TYPE, body: '--b--\r\n' },
    { headers: FORM_TYPE, body: `${FORM_START}never closed` },
    { headers: FORM_TYPE, body: `${FORM_START.replace('; filename="cut.bin"', '')}a field never closed` },
    { headers: FORM_TYPE, body: `${FORM_START}whole\r\n--b\r\nContent-Disposition: form` },
  ]) {
    assert.equal((await backend.request('/api/fs/upload', { method: 'POST', ...init })).status, 400, init.body);
  }
  assert.deepEqual(filesIn(uploadsFolder), before);
});

test('a file over the limit is refused, whether or not its size was announced', async (t) => {
  using folder = createTemporaryFolder();
  const uploads = createUploads({ workFolder: folder.path, findWorkspace: () => undefined }, 1_000);
  const routes = fileRoutes(
    createFileService(() => undefined),
    uploads,
  );
  const server = await startServer({
    port: 0,
    hostSecret: 's',
    findSession: () => undefined,
    routes,
    keepChanges() {},
    onUnexpectedError() {},
  });
  t.after(server.stop);
  const client = createBackendClient(server.port, 's');

  const form = `${FORM_START}${'x'.repeat(3_000_000)}\r\n--b--\r\n`;
  for (const body of [form, new Blob([form]).stream()]) {
    const init = { method: 'POST', headers: FORM_TYPE, body, duplex: 'half' };
    assert.equal((await client.request('/api/fs/upload', init)).status, 413);
  }
  assert.deepEqual(filesIn(join(folder.path, 'uploads')), []);
});
