import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  diffLineBackground,
  formatCodeText,
  getCodeFileName,
  getCodeLanguage,
  isFormula,
  joinIntoSections,
} from './code-text.ts';

test('JSON is indented by two spaces', () => {
  const value = { list: [1, [], {}, { 'a, b': 'x: "[y]" \\' }], none: null };
  assert.equal(formatCodeText(`${JSON.stringify(value, null, '\t')}\n`), JSON.stringify(value, null, 2));
});

test('indenting leaves every value as it was written', () => {
  assert.equal(
    formatCodeText('{"v":1.10,"id":12345678901234567890,"v":"\\u00e9","e":[ ]}'),
    '{\n  "v": 1.10,\n  "id": 12345678901234567890,\n  "v": "\\u00e9",\n  "e": []\n}',
  );
});

test('other code only loses its last line break', () => {
  assert.equal(formatCodeText('{a: 1}\n\n'), '{a: 1}\n');
});

test('a download is named after the language', () => {
  const classes = [
    'language-Python',
    'language-c++',
    'language-rust',
    'language-constructor',
    'language-../x',
    undefined,
  ];
  assert.deepEqual(
    classes.map((name) => getCodeFileName(getCodeLanguage(name))),
    ['code.py', 'code.c', 'code.rust', 'code.constructor', 'code.txt', 'code.txt'],
  );
});

test('a LaTeX snippet is a formula, a whole document is not', () => {
  assert.ok(isFormula('tex', 'a^2'));
  assert.ok(!isFormula('tex', '\\documentclass{article}'));
});

test('a diff colours changes and hunks, but not its header', () => {
  assert.equal(new Set(['+a', '-a', '@@ -1 +1 @@', ' a'].map(diffLineBackground)).size, 4);
  assert.deepEqual(['+++ b', '--- a', ' a'].map(diffLineBackground), [undefined, undefined, undefined]);
});

test('long code is cut into sections that lose nothing and stay as they are while it grows', () => {
  const lines = Array.from({ length: 700 }, (_, index) => (index === 70 ? '' : `line ${index}`));
  const sections = joinIntoSections(lines);
  assert.equal(sections.join('\n'), lines.join('\n'));
  assert.match(sections[1] ?? '', /^line 71\n/);
  assert.deepEqual(joinIntoSections(lines.slice(0, 400)).slice(0, -1), sections.slice(0, 4));
});
