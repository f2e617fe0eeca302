import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { DATABASE_FILE, openDatabase } from './open.ts';

const LOG_FILE = `${DATABASE_FILE}-wal`;
const STEPS = ['CREATE TABLE notes (run TEXT, text TEXT); CREATE INDEX notes_by_text ON notes (text)'];

function write(folder: string, run: string, count: number) {
  const database = openDatabase(folder, false, STEPS);
  const add = (more: number, isFlushed = true) => {
    for (let index = 0; index < more; index += 1) {
      database.sql('INSERT INTO notes VALUES (?, ?)').run(run, `${(index * 7919) % 1000} `.repeat(100));
      if (isFlushed && index % 10 === 0) database.flush();
    }
  };
  add(count);
  return { add, close: database.close };
}

/** What the next start finds, which has to be whole, and how many logs it has set aside. */
function read(folder: string) {
  const { sql, close } = openDatabase(folder, false, STEPS);
  assert.equal(sql<{ integrity_check: string }>('PRAGMA integrity_check').get()?.integrity_check, 'ok');
  const runs = sql<{ run: string; count: number }>('SELECT run, count(*) AS count FROM notes GROUP BY run').all();
  close();
  const logsAside = readdirSync(folder).filter((name) => name.endsWith('.bak')).length;
  return { ...Object.fromEntries(runs.map(({ run, count }) => [run, count])), logsAside };
}

function createFolders() {
  const home = createTemporaryFolder();
  return {
    /** A folder with copies of these files, as a kill leaves them and a backup brings them. */
    copy(name: string, ...files: [folder: string, file: string][]): string {
      const folder = join(home.path, name);
      mkdirSync(folder);
      for (const [from, file] of files) copyFileSync(join(from, file), join(folder, file));
      return folder;
    },
    [Symbol.dispose]: home.remove,
  };
}

for (const count of [0, 1, 40, 3_000]) {
  test(`after a kill, the log with ${count} notes is read with its own database, and never with a backup`, () => {
    using folders = createFolders();
    const present = folders.copy('present');
    write(present, 'earlier', 2_000).close();
    const backup = folders.copy('backup', [present, DATABASE_FILE]);
    write(present, 'first', 50).close();
    const open = write(present, 'last', count);
    const killed = folders.copy('killed', [present, DATABASE_FILE], [present, LOG_FILE]);
    const restored = folders.copy('restored', [backup, DATABASE_FILE], [present, LOG_FILE]);
    open.close();

    assert.deepEqual(read(killed), { earlier: 2_000, first: 50, ...(count > 0 && { last: count }), logsAside: 0 });
    assert.deepEqual(read(restored), { earlier: 2_000, logsAside: 1 });
  });
}

test('a backup stays whole also after a kill in the middle of a long answer, which is not flushed yet', async () => {
  using folders = createFolders();
  const present = folders.copy('present');
  write(present, 'earlier', 2_000).close();
  const backup = folders.copy('backup', [present, DATABASE_FILE]);
  write(present, 'first', 50).close();
  const { add, close } = write(present, 'last', 1);
  const sizeOf = () => statSync(join(present, DATABASE_FILE)).size;
  const sizeBefore = sizeOf();
  add(3_000, false);
  const early = folders.copy('early', [backup, DATABASE_FILE], [present, LOG_FILE]);
  await waitFor('the log is written back', () => sizeOf() > sizeBefore);
  add(30, false);
  const late = folders.copy('late', [backup, DATABASE_FILE], [present, LOG_FILE]);
  const killed = folders.copy('killed', [present, DATABASE_FILE], [present, LOG_FILE]);
  close();

  for (const restored of [early, late]) assert.deepEqual(read(restored), { earlier: 2_000, logsAside: 1 });
  assert.deepEqual(read(killed), { earlier: 2_000, first: 50, last: 3_031, logsAside: 0 });
});

test('of a copy that is made while we write, a log that came too late is left out', () => {
  using folders = createFolders();
  const present = folders.copy('present');
  write(present, 'first', 50).close();
  const { add, close } = write(present, 'last', 50);
  const copy = folders.copy('copy', [present, DATABASE_FILE]);
  const inTime = folders.copy('in-time', [present, DATABASE_FILE], [present, LOG_FILE]);
  add(3_000);
  copyFileSync(join(present, LOG_FILE), join(copy, LOG_FILE));
  close();

  assert.deepEqual(read(inTime), { first: 50, last: 50, logsAside: 0 });
  assert.partialDeepStrictEqual(read(copy), { first: 50, logsAside: 1 });
});

test('a backup that is copied over the open database stays as it was', () => {
  using folders = createFolders();
  const present = folders.copy('present');
  write(present, 'first', 2_000).close();
  const backup = folders.copy('backup', [present, DATABASE_FILE]);
  const { add, close } = write(present, 'last', 3_000);
  copyFileSync(join(backup, DATABASE_FILE), join(present, DATABASE_FILE));
  add(1);
  close();

  assert.deepEqual(read(present), { first: 2_000, logsAside: 1 });
});
