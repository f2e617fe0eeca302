import assert from 'node:assert/strict';
import { buffer } from 'node:stream/consumers';
import { test } from 'node:test';
import { ZipFile } from 'yazl';
import { repackDocument } from './repack.ts';

test('a part that a document does not count among its own is kept from the library that draws it', async () => {
  const archive = new ZipFile();
  for (const name of ['seen.xml', 'hidden.xml']) archive.addBuffer(Buffer.from(name), name);
  archive.end();
  const document = await buffer(archive.outputStream);
  document.writeUInt16LE(1, document.lastIndexOf('PK\x05\x06') + 10);
  const repacked = String(await repackDocument(document));
  assert.ok(repacked.includes('seen.xml') && !repacked.includes('hidden.xml'));
});

test('a small document with tags without end is refused before anything reads it', async () => {
  const archive = new ZipFile();
  archive.addBuffer(Buffer.alloc(36_000_000, '<a/>'), 'xl/sharedStrings.xml');
  archive.end();
  await assert.rejects(repackDocument(await buffer(archive.outputStream)), { code: 'PAYLOAD_TOO_LARGE' });
});
