/*
 * Checks the parser on small texts, the choice of delimiter on first lines, and the limits on
 * rows, columns and cell length.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findDelimiter, parseDelimitedText } from './parse.ts';

test('cells are split, unquoted and padded', () => {
  // In the fourth text the quoted cell keeps its comma and line break, the blank and tab after it
  // are skipped, and the quote after 5 is plain text because the cell has already begun.
  for (const [text, expected] of [
    ['', '[]'],
    ['\uFEFFa,b\r\n1,2\n', '[["a","b"],["1","2"]]'],
    ['a,b\n\n', '[["a","b"],["",""]]'],
    ['"x,\n""y""" \t,5"', '[["x,\\n\\"y\\"","5\\""]]'],
    ['""', '[[""]]'],
  ] as const) {
    assert.deepEqual(parseDelimitedText(text), { rows: JSON.parse(expected), truncated: false, invalid: false }, text);
  }
  for (const text of ['"a" b', 'a,"never closed']) assert.equal(parseDelimitedText(text).invalid, true, text);
});

test('a semicolon splits where it parts the titles', () => {
  // "Amount, net;Date" gives two parts by semicolon but one by comma, as the first comma before a
  // blank isn't counted.
  for (const [text, delimiter] of [
    ['\uFEFFName;Price\r\nPear;1,50\r\nFig;2,50', ';'],
    ['"Name, first\nand last";Price', ';'],
    ['Amount, net;Date\n1,50;2 May', ';'],
    ['1,50;2,50;3,50', ';'],
    ['name,note\nAnn,a;b;c', ','],
    ['name,tags (a;b)\nAnn,a', ','],
    ['name, age, tags (a;b)\nAnn, 5, a', ','],
    ['"a;b;c",d', ','],
    ['name', ','],
  ] as const) {
    assert.equal(findDelimiter(text), delimiter, text);
  }
});

test('reading ends at a limit, and says whether anything was left', () => {
  // The unclosed quote in the last text isn't invalid, because the cell limit stops the reading
  // first.
  for (const [text, expected] of [
    ['a\n'.repeat(200), [200, 1, false]],
    [`${'a\n'.repeat(200)}a`, [200, 1, true]],
    [`${'a,'.repeat(50)}a\nb`, [1, 50, true]],
    [`"${'a'.repeat(9_000)}`, [1, 1, true]],
  ] as const) {
    const { rows, truncated, invalid } = parseDelimitedText(text);
    assert.deepEqual([rows.length, rows[0]?.length, truncated, invalid], [...expected, false]);
  }
});
