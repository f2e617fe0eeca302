import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { previewImage, suggestFileName } from './save.ts';

test('only a picture of at most 40 MiB is previewed', async () => {
  using folder = createTemporaryFolder();
  writeFiles(folder.path, { 'a b.JPG': 'abc', 'a.tiff': 'abc', 'large.png': Buffer.alloc(41_943_041) });
  mkdirSync(join(folder.path, 'folder.png'));
  assert.equal(await previewImage(pathToFileURL(join(folder.path, 'a b.JPG')).href), 'data:image/jpeg;base64,YWJj');
  for (const name of ['a.tiff', 'large.png', 'folder.png', 'missing.png']) {
    await assert.rejects(previewImage(join(folder.path, name)), { message: 'Image unavailable' });
  }
});

test('a suggested name cannot lead out of its folder', () => {
  assert.equal(suggestFileName('https://example.com/a/..%2F..%2Fcat.png?size=2'), '.._.._cat.png');
  assert.equal(suggestFileName('https://example.com/'), 'image.png');
  assert.equal(suggestFileName('data:image/gif;base64,AAAA'), 'image.png');
  assert.equal(suggestFileName('/pictures/dog.webp', 'a<b>:c?.png'), 'a_b__c_.png');
});
