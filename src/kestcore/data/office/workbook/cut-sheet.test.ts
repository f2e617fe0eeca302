import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cutSheet, MAX_CELLS } from './cut-sheet.ts';

test('a sheet keeps the cells that are shown, and its last row to tell how far it goes', () => {
  const write = (rows: number) => {
    const cells = Array.from({ length: rows }, (_, row) => `<row r="${row + 1}"><c r="A${row + 1}"><v>1</v></c></row>`);
    return Buffer.from(`<worksheet><cols/><sheetData>${cells.join('')}</sheetData><mergeCells/></worksheet>`);
  };
  const small = write(MAX_CELLS);
  assert.equal(cutSheet(small), small);
  const cut = String(cutSheet(write(3 * MAX_CELLS)));
  assert.equal(cut.split('<c ').length - 1, MAX_CELLS + 1);
  assert.equal(cut.split('<row ').length, cut.split('</row>').length);
  assert.match(cut, /<c r="A300000"><v>1<\/v><\/c><\/row><\/sheetData><mergeCells\/><\/worksheet>$/);
});
