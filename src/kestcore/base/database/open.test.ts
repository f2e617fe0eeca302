import assert from 'node:assert/strict';
import { copyFileSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { DATABASE_FILE, noteDamage, openDatabase } from './open.ts';

const FIRST_STEP = 'CREATE TABLE notes (text TEXT)';

test('a schema step that fails leaves nothing of itself, so a mended one can run', () => {
  using folder = createTemporaryFolder();
  assert.throws(() => openDatabase(folder.path, false, [FIRST_STEP, 'CREATE TABLE tags (name TEXT); NONSENSE']), {
    stage: 'database.migration',
  });
  openDatabase(folder.path, false, [FIRST_STEP, 'CREATE TABLE tags (name TEXT)']).close();
});

test('a failed inner transaction undoes only its own work', () => {
  using folder = createTemporaryFolder();
  const { sql, transaction, close } = openDatabase(folder.path, false, [FIRST_STEP]);
  transaction(() => {
    sql('INSERT INTO notes VALUES (?)').run('outer');
    assert.throws(() =>
      transaction(() => {
        sql('INSERT INTO notes VALUES (?)').run('inner');
        throw new Error('failed');
      }),
    );
  });
  assert.partialDeepStrictEqual(sql('SELECT group_concat(text) AS texts FROM notes').get(), { texts: 'outer' });
  close();
});

test('damage that is met while running is reported at the next start', () => {
  using folder = createTemporaryFolder();
  openDatabase(folder.path, false, [FIRST_STEP]).close();
  const path = join(folder.path, DATABASE_FILE);
  writeFileSync(path, readFileSync(path).fill(0xff, 4096));

  const database = openDatabase(folder.path, false, [FIRST_STEP]);
  assert.throws(
    () => database.sql('SELECT * FROM notes').all(),
    (error) => noteDamage(folder.path, error) === undefined,
  );
  database.close();
  assert.throws(() => openDatabase(folder.path, false, [FIRST_STEP]), { stage: 'database.recoverable_corruption' });
});

test('a backup that is put in place of the open database stays as it was', () => {
  using folder = createTemporaryFolder();
  const path = join(folder.path, DATABASE_FILE);
  const write = (text: string) => {
    const database = openDatabase(folder.path, false, [FIRST_STEP]);
    for (let count = 0; count < 100; count += 1) database.sql('INSERT INTO notes VALUES (?)').run(text.repeat(100));
    return database;
  };
  write('backed up').close();
  copyFileSync(path, `${path}.copy`);
  write('later').close();

  const open = write('last');
  renameSync(`${path}.copy`, path);
  open.close();
  const { sql, close } = openDatabase(folder.path, false, [FIRST_STEP]);
  const found = sql('SELECT count(*) AS count, max(text) AS text FROM notes').get();
  assert.partialDeepStrictEqual(found, { count: 100, text: 'backed up'.repeat(100) });
  close();
});
