import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { findBehindLauncher } from './find-command.ts';

const FOOT = String.raw`endLocal & goto #_undefined_# 2>NUL || title %COMSPEC% & "%_prog%"  "%dp0%\node_modules\a\cli.js" %*`;

test('what npm installs on Windows is found behind its batch file', () => {
  using folder = createTemporaryFolder();
  for (const { name, text, expected } of [
    {
      name: 'script.cmd',
      text: `SET "_prog=%dp0%\\node.exe"\r\n${FOOT}\r\n`,
      expected: String.raw`node_modules\a\cli.js`,
    },
    {
      name: 'program.cmd',
      text: String.raw`"%dp0%\node_modules\a\a.exe"   %*`,
      expected: String.raw`node_modules\a\a.exe`,
    },
    { name: 'own.cmd', text: '@call somewhere-else %*', expected: 'own.cmd' },
  ]) {
    writeFileSync(join(folder.path, name), text);
    assert.equal(findBehindLauncher(join(folder.path, name)), join(folder.path, expected));
  }
});
