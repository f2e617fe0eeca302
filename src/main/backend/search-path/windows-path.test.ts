import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildWindowsHydratedPath,
  getExistingWindowsFallbackPathEntries,
  getWindowsProfileFilePaths,
  hydrateWindowsProcessPath,
  parseWindowsProfilePathEntries,
  splitProfilePathList,
} from './windows-path.ts';

const { raw } = String;
const env = { UserProfile: raw`C:\Users\Zoë`, SystemRoot: raw`C:\Windows` };

test('a list is cut at semicolons and colons, but not at the colon of a drive', () => {
  assert.deepEqual(splitProfilePathList(raw`C:\a;D:\b`), [raw`C:\a`, raw`D:\b`]);
  assert.deepEqual(splitProfilePathList('/usr/bin:C:/tools:/x'), ['/usr/bin', 'C:/tools', '/x']);
  assert.deepEqual(splitProfilePathList('a;;b:c'), ['a', '', 'b', 'c']);
});

test('a profile gives the absolute folders of the lines that set the path', () => {
  const profile = [
    raw`$env:Path = "$env:USERPROFILE\bin;$env:Path"`,
    'export PATH="$HOME/go/bin:/d/tools:$PATH"',
    raw`set PATH='%SystemRoot%\Extra;%PATH%'`,
    raw`Set-Location "C:\Projects"`,
    raw`# $env:Path += ";C:\Old"`,
    'export PATH="./node_modules/.bin:$UNSET/bin:$PATH"',
  ].join('\r\n');
  const expected = [raw`C:\Users\Zoë\bin`, raw`C:\Users\Zoë\go\bin`, raw`D:\tools`, raw`C:\Windows\Extra`];
  assert.deepEqual(parseWindowsProfilePathEntries(profile, env), expected);
});

test('the sources follow each other from the machine to the current path, and each folder keeps its first place', () => {
  const query = (value: string) =>
    `\r\nHKEY_CURRENT_USER\\Environment\r\n    Path    REG_EXPAND_SZ    ${value}\r\n\r\n`;
  const path = buildWindowsHydratedPath({
    machineRegistryOutput: query(raw`%SYSTEMROOT%;C:\Program Files\Git;`),
    userRegistryOutput: query(raw`C:\User`),
    profileContents: [raw`$env:Path += ";C:\Profile"`],
    fallbackPathEntries: [raw`C:\Scoop\shims`],
    currentPath: raw`C:\Current;c:\windows\;C:\User`,
    env,
  });
  assert.equal(path, raw`C:\Windows;C:\Program Files\Git;C:\User;C:\Profile;C:\Scoop\shims;C:\Current`);
});

test('without a user folder only the fixed places are tried', async () => {
  assert.deepEqual(getWindowsProfileFilePaths({}), []);
  const tried = [raw`C:\ProgramData\scoop\shims`, raw`C:\Scoop\shims`, raw`D:\Scoop\shims`];
  assert.deepEqual(await getExistingWindowsFallbackPathEntries({}, async () => true), tried);
});

test('the variable keeps its spelling, and none is made of nothing', {
  skip: process.platform === 'win32',
}, async () => {
  const [filled, empty] = [{ Path: raw`C:\a;C:\A` }, {}];
  await Promise.all([hydrateWindowsProcessPath(filled), hydrateWindowsProcessPath(empty)]);
  assert.deepEqual([filled, empty], [{ Path: raw`C:\a` }, {}]);
});
