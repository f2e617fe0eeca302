/*
 * Tests the backend from outside: each test starts it through startTestBackend and judges it by
 * its answers, its socket, its files or the way it ends. Tests about restarts and damage share one
 * temporary folder between several starts, and change the files while no backend is running.
 * Failed starts are recognised by the text of the rejection. The using declarations stop backends
 * and remove folders in reverse order, even when an assertion fails.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { WebSocket } from 'ws';
import { startTestBackend } from '../../test/support/backend.ts';
import { createBackendClient } from '../../test/support/backend-client.ts';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { waitFor } from '../../test/support/wait-for.ts';
import { FILE_THREADS } from '../common/backend-protocol.ts';
import { DATABASE_FILE } from './base/database/open.ts';
import { KEY_FILE } from './base/secrets/service.ts';

test('without the secret only the health and login status are answered', async () => {
  await using backend = await startTestBackend();
  const stranger = createBackendClient(backend.port, 'guessed', 'host');

  // The last path does not exist and still gives 401, so a stranger cannot learn which routes
  // there are.
  for (const path of ['/api/settings/client', '/api/system/current-user', '/api/no-such-route']) {
    assert.equal((await fetch(backend.url + path)).status, 401, path);
    await assert.rejects(stranger.call('GET', path), { status: 401, code: 'UNAUTHORIZED' });
  }
  assert.equal((await fetch(`${backend.url}/health`)).status, 200);
  assert.partialDeepStrictEqual(await (await fetch(`${backend.url}/api/auth/status`)).json(), { needs_setup: true });

  // The refusal arrives as a close code: 1008 is the WebSocket code for a violated policy.
  const [code] = await once(new WebSocket(`ws://127.0.0.1:${backend.port}/ws`), 'close');
  assert.equal(code, 1008);
});

test('rubbish is refused, and the backend and its sockets go on', async () => {
  await using backend = await startTestBackend();
  using events = await backend.openSocket();

  // Neither frame may close this socket, as the language event further down has to arrive on it.
  events.socket.send('{not json');
  events.socket.send(JSON.stringify({ name: 'subscribe-app.get-zoom-factor', data: { id: '1' } }));
  assert.equal((await backend.request('/api/settings/client', { method: 'PUT', body: '{' })).status, 400);
  // Valid JSON, but a list where an object of settings is expected.
  await assert.rejects(backend.call('PUT', '/api/settings/client', [1]), { code: 'BAD_REQUEST' });
  await assert.rejects(backend.call('GET', '//'), { code: 'NOT_FOUND' });

  await backend.call('PATCH', '/api/settings', { language: 'fa-IR' });
  assert.deepEqual(await events.waitForEvent('system-settings:language-changed'), { language: 'fa-IR' });
});

// Windows has no such permission bits for group and others.
test('keys and chats that arrive open to everybody are closed to others', {
  skip: process.platform === 'win32',
}, async () => {
  using folder = createTemporaryFolder();
  const paths = [DATABASE_FILE, KEY_FILE].map((name) => join(folder.path, name));
  for (const path of paths) writeFileSync(path, '');
  // The files exist with open rights before the start, so the backend has to tighten them and not
  // merely create them well.
  for (const path of paths) chmodSync(path, 0o777);
  await using _backend = await startTestBackend({ dataDir: folder.path });
  // The mask keeps the bits of group and others: 0o777 would leave 0o077, while 0o600 leaves 0.
  for (const path of paths) assert.equal(statSync(path).mode & 0o077, 0, path);
});

test('client settings are merged, keep their twins equal and survive a kill', async () => {
  using folder = createTemporaryFolder();
  await using first = await startTestBackend({ dataDir: folder.path });
  await first.call('PUT', '/api/settings/client', { kept: { a: [1] }, dropped: 1, keepAwake: true });
  // null removes a key, and keys that are not mentioned stay.
  await first.call('PUT', '/api/settings/client', { dropped: null });
  // SIGKILL leaves no time to save anything on the way out, so the settings must have been stored
  // before.
  await first.stop('SIGKILL');

  await using second = await startTestBackend({ dataDir: folder.path });
  const all = await second.call('GET', '/api/settings/client');
  // Only keepAwake was sent; its twin under the other name was added by the backend.
  assert.deepEqual(all, { kept: { a: [1] }, keepAwake: true, 'system.keepAwake': true });
  assert.deepEqual(await second.call('GET', '/api/settings/client?keys=kept,absent'), { kept: { a: [1] } });
  assert.equal(statSync(join(folder.path, DATABASE_FILE)).mode & 0o077, 0);
});

test('a second backend on the same folder ends and says why', async () => {
  await using first = await startTestBackend();
  // The m flag lets the code stand at the start of any line of the output, not just the first.
  await assert.rejects(startTestBackend({ dataDir: first.dataDir }), /^BOOTSTRAP_PEER_ALREADY_RUNNING stage=/m);
});

test('the backend takes a free port when another program holds the wanted one', async () => {
  await using other = await startTestBackend();
  await using backend = await startTestBackend({ args: ['--port', String(other.port)] });
  assert.notEqual(backend.port, other.port);
  assert.ok(await backend.call('GET', '/api/settings'));
});

test('a database of a newer build is refused', async () => {
  using folder = createTemporaryFolder();
  // The block closes the database before the backend opens the same file.
  {
    using database = new DatabaseSync(join(folder.path, DATABASE_FILE));
    database.exec('PRAGMA user_version = 9999');
  }
  await assert.rejects(startTestBackend({ dataDir: folder.path }), /INIT_FAILED stage=database\.newer_than_app:/);
});

test('a damaged database is reported, and the rebuild keeps it as a backup', async () => {
  using folder = createTemporaryFolder();
  const dataDir = folder.path;
  // 1400 bytes of text, without the header that SQLite expects.
  writeFileSync(join(dataDir, DATABASE_FILE), 'not a database'.repeat(100));
  await assert.rejects(startTestBackend({ dataDir }), /INIT_FAILED stage=database\.recoverable_corruption:/);

  // The same folder starts once the rebuild is asked for: the settings are empty, and the damaged
  // file remains as one .bak.
  await using backend = await startTestBackend({ dataDir, args: ['--recover-corrupted-database'] });
  assert.deepEqual(await backend.call('GET', '/api/settings/client'), {});
  assert.equal(readdirSync(dataDir).filter((name) => name.endsWith('.bak')).length, 1);
});

test('damage that only a part of the start meets is checked at the next one, which offers a way out', async () => {
  using folder = createTemporaryFolder();
  const dataDir = folder.path;
  // A first, complete run creates a sound database, so that one table alone can be damaged.
  await (await startTestBackend({ dataDir })).stop();
  const path = join(dataDir, DATABASE_FILE);
  const database = new DatabaseSync(path);
  const page = database.prepare(
    `SELECT rootpage, page_size FROM sqlite_schema, pragma_page_size WHERE name = 'open_turns'`,
  );
  const { rootpage, page_size } = page.get() ?? {};
  database.close();
  // SQLite counts pages from 1, so page n begins at (n - 1) * page_size. With root page 5 and
  // pages of 4096 bytes, bytes 16384 to 20479 are overwritten; the header on page 1 stays whole.
  const bytes = readFileSync(path);
  writeFileSync(
    path,
    bytes.fill(0xff, (Number(rootpage) - 1) * Number(page_size), Number(rootpage) * Number(page_size)),
  );

  // The order matters: the first start fails with SQLite's own message, and the one after it names
  // the damage as recoverable.
  await assert.rejects(startTestBackend({ dataDir }), /malformed/);
  await assert.rejects(startTestBackend({ dataDir }), /INIT_FAILED stage=database\.recoverable_corruption:/);
});

test('the backend starts although the key to its secrets is lost', async () => {
  using folder = createTemporaryFolder();
  await using first = await startTestBackend({ dataDir: folder.path });
  const draft = { name: 'Own', command: process.execPath, env: { PATH: folder.path } };
  const { id } = await first.call<{ id: string }>('POST', '/api/agents/custom', draft);
  await first.stop();
  // The agent's env was saved under the key that goes here. The next start must still succeed, and
  // only the use of that agent asks for the values again.
  rmSync(join(folder.path, 'secret.key'));

  await using second = await startTestBackend({ dataDir: folder.path });
  await assert.rejects(second.call('POST', `/api/agents/${id}/health-check`), /Enter it again/);
});

test('the socket outlives rubbish, and a call meant for a host is refused at once', async () => {
  await using backend = await startTestBackend();
  using client = await backend.openSocket();
  // The first three frames are broken, empty or unknown; the last is a proper call. Its answer
  // shows both the refusal and that the socket outlived the others.
  for (const frame of ['{', 'null', '{"name":"unknown"}', '{"name":"subscribe-media.preview","data":{"id":"7"}}']) {
    client.socket.send(frame);
  }
  // The name of the answer ends with the id of the call, here 7.
  assert.partialDeepStrictEqual(await client.waitForEvent('subscribe.callback-media.preview7'), { ok: false });
});

test('the backend ends by itself when its host is gone', async () => {
  const host = spawn(process.execPath, ['-e', 'process.stdin.resume()']);
  await using backend = await startTestBackend({ args: ['--parent-pid', String(host.pid)] });
  host.kill('SIGKILL');
  // Code 0 and no signal: the backend ended in good order and was not killed.
  assert.deepEqual(await once(backend.child, 'exit'), [0, null]);
});

test('the backend has threads to spare for files on a drive that hangs', {
  skip: process.platform !== 'linux',
}, async () => {
  await using backend = await startTestBackend({ env: { UV_THREADPOOL_SIZE: FILE_THREADS } });
  // Linux lists each thread of a process as an entry in this folder.
  const countThreads = () => readdirSync(`/proc/${backend.child.pid}/task`).length;
  // The pool starts with its first work, hence the wait. The count must exceed FILE_THREADS,
  // because the main thread is counted as well.
  await waitFor('the threads to start', () => countThreads() > Number(FILE_THREADS));
});
