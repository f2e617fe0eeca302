import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { createSessionFiles } from './files.ts';

test('a text in an older encoding is no text to an agent, and still not replaced when it changes meanwhile', async () => {
  using folder = createTemporaryFolder();
  const files = createSessionFiles(
    folder.path,
    () => [],
    () => {},
  );
  const path = join(folder.path, 'film.srt');
  writeFileSync(path, 'Grüße', 'latin1');
  await assert.rejects(files.read({ path }), /film.srt is not a UTF-8 text file/);

  files.noteAllowed(new Map([[path, readFileSync(path)]]));
  writeFileSync(path, 'Größe', 'latin1');
  await assert.rejects(files.write({ path, content: 'new' }), /has changed/);
  assert.equal(readFileSync(path, 'latin1'), 'Größe');
});
