import assert from 'node:assert/strict';
import { test } from 'node:test';
import { joinArguments, splitArguments } from './arguments.ts';
import { createVariableRow, findVariablesError, toVariableRows, toVariables } from './variables.ts';

for (const [line, args] of [
  ['  --acp   -v ', ['--acp', '-v']],
  [String.raw`"C:\Program Files\agent.js" D:\x`, [String.raw`C:\Program Files\agent.js`, String.raw`D:\x`]],
  [`--config='{"a": 1}' ""`, ['--config={"a": 1}', '']],
  ["it's $HOME; *", ["it's", '$HOME;', '*']],
  ['', []],
] as const) {
  test(`the line <${line}> holds ${args.length} arguments`, () => assert.deepEqual(splitArguments(line), args));
}

test('saving an agent without touching its arguments leaves them as they were', () => {
  const args = ['plain', 'two words', '', `say "it's" so`, "'", '"', 'ends\\'];
  assert.deepEqual(splitArguments(joinArguments(args)), args);
});

const row = (name: string, value: string, mask?: string) => ({ ...createVariableRow(name, mask), value });

test('a saved variable goes back as its mask unless a new value was typed; an empty row is dropped', () => {
  const rows = [
    ...toVariableRows({ KEPT: '••••1234' }),
    row('CHANGED', 'new', '••••'),
    row(' ADDED ', ''),
    row('', ''),
  ];
  assert.equal(findVariablesError(rows), undefined);
  assert.deepEqual(toVariables(rows), { KEPT: '••••1234', CHANGED: 'new', ADDED: '' });
});

test('rows of which saving would lose a value are refused', () => {
  assert.ok(findVariablesError([row('A', '1'), row('A ', '2')]));
  assert.ok(findVariablesError([row('', 'secret')]));
});
