import assert from 'node:assert/strict';
import { test } from 'node:test';
import { toCsvText } from './table-text.ts';

test('CSV starts with the byte order mark and quotes every cell', () => {
  assert.equal(
    toCsvText([
      ['a,b', 'say "hi"'],
      ['', 'x\ny-z'],
    ]),
    '\uFEFF"a,b","say ""hi"""\r\n"","x\ny-z"',
  );
});

test('a cell that a spreadsheet would run gets an apostrophe', () => {
  for (const cell of ['=1+1', '  +1', '-1+1', '- a', '@SUM(A1)', '\u0001=1', '\tx', '\nx']) {
    assert.equal(toCsvText([[cell]]), `\uFEFF"'${cell}"`);
  }
});

test('a signed number stays one', () => {
  for (const cell of ['-1200', '+3.200,50', '-3.2 %', '-5 €', '-'])
    assert.equal(toCsvText([[cell]]), `\uFEFF"${cell}"`);
});
