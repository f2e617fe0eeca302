import assert from 'node:assert/strict';
import { test } from 'node:test';
import { toWindowsLine } from './windows-line.ts';

test('a command of several lines is refused where the shell would run only the first', () => {
  assert.throws(() => toWindowsLine('echo one\r\necho two'), /only the first line/);
  assert.match(toWindowsLine('echo one\r\n'), /echo one$/);
});
