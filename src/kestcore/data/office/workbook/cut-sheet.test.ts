import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cutSheet } from './cut-sheet.ts';

for (const x of ['', 'x:']) {
  test(`a sheet keeps the cells that are shown, and its last row to tell how far it goes${x && ', with prefixes too'}`, () => {
    const write = (rows: number) => {
      const cells = Array.from(
        { length: rows },
        (_, row) => `<${x}row r="${row + 1}"><${x}c r="A${row + 1}"><${x}v>1</${x}v></${x}c></${x}row>`,
      );
      return Buffer.from(`<${x}sheet><${x}sheetData>${cells.join('')}</${x}sheetData><${x}mergeCells/></${x}sheet>`);
    };
    const small = write(100);
    assert.equal(cutSheet(small, 100), small);
    const cut = String(cutSheet(write(300), 100));
    assert.equal(cut.split(`<${x}c `).length - 1, 101);
    assert.equal(cut.split(`<${x}row `).length, cut.split(`</${x}row>`).length);
    const end = `<${x}c r="A300"><${x}v>1</${x}v></${x}c></${x}row></${x}sheetData><${x}mergeCells/></${x}sheet>`;
    assert.ok(cut.endsWith(end));
  });
}
