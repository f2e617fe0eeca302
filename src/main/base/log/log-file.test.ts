/*
 * Drives the log writer through twenty simulated days in a real folder and checks which files
 * remain.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { createLogFile } from './log-file.ts';

test('each day has its file, two weeks are kept, and nothing else in the folder is touched', () => {
  using folder = createTemporaryFolder();
  writeFiles(folder.path, { '2020-01-01.log': 'not ours' });
  let day = 0;
  // The clock reads `day` at each call, so the loop below moves it on.
  const write = createLogFile(folder.path, () => new Date(Date.UTC(2026, 0, day)));
  for (day = 1; day <= 20; day += 1) write('warn', ['[Tag] Day', day]);

  const [foreign, oldest, ...newer] = readdirSync(folder.path).sort();
  // Of days 1 to 20 the last 14 stay: the 7th as the oldest and 13 after it.
  assert.deepEqual([foreign, oldest, newer.length], ['2020-01-01.log', 'orvel-rure-2026-01-07.log', 13]);
  assert.equal(readFileSync(join(folder.path, String(oldest)), 'utf8'), '2026-01-07T00:00:00.000Z warn  [Tag] Day 7\n');
});
