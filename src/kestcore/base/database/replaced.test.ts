import assert from 'node:assert/strict';
import { appendFileSync, copyFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { DATABASE_FILE, openDatabase } from './open.ts';
import { databaseReplaced } from './replaced.ts';

test('a backup that is put in place of the open database is noticed once it is whole', async () => {
  using folder = createTemporaryFolder();
  const path = join(folder.path, DATABASE_FILE);
  const database = openDatabase(folder.path, false);
  copyFileSync(path, `${path}.copy`);
  let isReplaced = false;
  const noticing = databaseReplaced(folder.path, 20).then(() => {
    isReplaced = true;
  });
  database.sql(`CREATE TABLE notes (text TEXT)`).run();

  renameSync(path, `${path}.old`);
  await delay(60);
  renameSync(`${path}.copy`, path);
  for (let part = 0; part < 20; part += 1) {
    appendFileSync(path, 'x');
    await delay(5);
  }
  assert.equal(isReplaced, false);
  await noticing;
  database.close();
});

test('a backup that is copied over the open database is noticed, too', async () => {
  using folder = createTemporaryFolder();
  const path = join(folder.path, DATABASE_FILE);
  openDatabase(folder.path, false).close();
  copyFileSync(path, `${path}.copy`);
  const database = openDatabase(folder.path, false);
  database.sql(`CREATE TABLE notes (text TEXT)`).run();
  database.sql(`INSERT INTO notes VALUES ('later')`).run();
  database.flush();

  const noticing = databaseReplaced(folder.path, 20);
  copyFileSync(`${path}.copy`, path);
  await noticing;
  database.close();
});
