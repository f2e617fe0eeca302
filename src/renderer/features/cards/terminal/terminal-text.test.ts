/*
 * Checks how raw terminal output becomes plain lines, how much of it is kept, and how an exit
 * record turns into a tone and a text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { t } from '../../../../../test/support/english.ts';
import { describeExit, readStepOutput, readTerminalOutput } from './terminal-text.ts';

test('escape sequences go, and every return begins a line', () => {
  // The sample has a window title ended by BEL, colours, a character set, a link ended by ESC and
  // a backslash, a CRLF and a lone return.
  const output = '\x1b]0;title\x07\x1b[1;31mone\x1b(B\x1b[m\r\n\x1b]8;;http://a\x1b\\two\rthree';
  assert.equal(readTerminalOutput(output).text, 'one\ntwo\nthree');
});

test('a finished card keeps the last twelve lines', () => {
  const lines = (count: number) => Array.from({ length: count }, (_, index) => `${index + 1}\n`).join('');
  assert.equal(readTerminalOutput(lines(12)).hiddenCount, 0);
  assert.partialDeepStrictEqual(readTerminalOutput(lines(13)), { hiddenCount: 1, tail: lines(13).slice(2, -1) });
});

test('of a step that printed without end only the end is drawn, which says so', () => {
  assert.equal(readStepOutput('\x1b[1m10%\r100%', t), '10%\n100%');
  const shown = readStepOutput(`${'x'.repeat(3_000_000)}last line`, t);
  assert.match(shown, /^…\(earlier output truncated\)\nx+last line$/);
  // The 3,000,009 characters are cut to their last 2,000,000, and the notice adds only a few.
  assert.ok(shown.length < 2_100_000);
});

test('only a command that ended by itself with code 0 has succeeded', () => {
  assert.deepEqual(describeExit({ exit_code: 0 }, t), { tone: 'success', text: 'Exit 0' });
  // The signal outweighs the code, so even a 0 is no success here.
  assert.deepEqual(describeExit({ exit_code: 0, signaled: true }, t), { tone: 'warning', text: 'Stopped' });
  assert.deepEqual(describeExit({}, t), { tone: 'error', text: 'Exit ?' });
});
