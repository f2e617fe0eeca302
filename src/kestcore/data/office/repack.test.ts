/*
 * Builds small archives in memory and checks what repackDocument keeps, refuses and repairs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pack } from '../../../../test/support/office-files.ts';
import { repackDocument } from './repack.ts';

test('a part that a document does not count among its own is kept from the library that draws it', async () => {
  const document = await pack({ 'seen.xml': 'seen.xml', 'hidden.xml': 'hidden.xml' });
  // At offset 10 of its end record a ZIP file keeps the total number of entries. With 1 there, the
  // bytes of hidden.xml are still in the file, but the reader stops after the first entry.
  document.writeUInt16LE(1, document.lastIndexOf('PK\x05\x06') + 10);
  const repacked = String(await repackDocument(document));
  assert.ok(repacked.includes('seen.xml') && !repacked.includes('hidden.xml'));
});

test('a small document with tags without end is refused before anything reads it', async () => {
  // 9,000,000 tags of 4 bytes count as 36 + 180 = 216 million, over the 160 MB left to read,
  // though the unpacked size alone would pass.
  const document = await pack({ 'xl/sharedStrings.xml': Buffer.alloc(36_000_000, '<a/>') });
  await assert.rejects(repackDocument(document), { code: 'PAYLOAD_TOO_LARGE' });
});

test('the heading of a table on a slide has its colour where the library looks for it', async () => {
  const colour = '<a:fillRef idx="1"><a:schemeClr val="accent1"/></a:fillRef>';
  const style = (fill: string) => `<a:tblBg>${colour}</a:tblBg><a:tcStyle><a:tcBdr/>${fill}</a:tcStyle>`;
  const repacked = await repackDocument(await pack({ 'ppt/tableStyles.xml': style(colour) }));
  assert.ok(String(repacked).includes(style(`<a:fill>${colour}</a:fill>`)));
});
