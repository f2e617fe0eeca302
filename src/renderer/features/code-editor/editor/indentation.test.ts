/*
 * Checks that the commonest indentation step wins, with two blanks as the fallback.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findIndentUnit } from './indentation.ts';

test('a file is indented on as it is', () => {
  // In the fifth text the aligned argument adds one step of seven blanks, outvoted by two steps of
  // four.
  for (const [text, expected] of [
    ['def f(xs):\n    total = sum(xs)\n\n    for x in xs:\n        print(x)\n', '    '],
    ['if (a) {\n  b();\n}\n', '  '],
    ['a:\n\tb\n\t\tc\n', '\t'],
    ['/**\n * Aligned.\n */\nf() {\n    g();\n}', '    '],
    ['f(a,\n       b)\nif x:\n    y\nif y:\n    z', '    '],
    ['plain\n', '  '],
  ] as const) {
    assert.equal(findIndentUnit(text.split('\n')), expected, text);
  }
});
