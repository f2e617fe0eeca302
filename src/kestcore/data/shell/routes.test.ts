/*
 * Runs a backend whose search path holds only a few stub scripts, calls the shell endpoints and
 * reads back what the stubs were given. Each stub overwrites the one shared log with its own name
 * and arguments, a bar after each, so the log shows just the latest launch. The requests that
 * check the log therefore run one after another.
 */
import assert from 'node:assert/strict';
import { chmodSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, describe, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';

describe('on Linux', { skip: process.platform !== 'linux' }, async () => {
  // The only programs on the backend's search path: they note what they were given.
  const folder = createTemporaryFolder();
  const log = join(folder.path, 'log');
  const backend = await startTestBackend({ env: { PATH: folder.path } });
  after(() => backend.stop().then(folder.remove));
  // The exit codes steer the service: `dbus-send` fails so that revealing a file falls through to
  // `xdg-open`, and 7 is a number to look for in the error message.
  for (const [name, exitCode] of Object.entries({ 'xdg-open': 0, 'dbus-send': 1, code: 7 })) {
    writeFiles(folder.path, { [name]: `#!/bin/sh\nprintf '%s|' ${name} "$@" > ${log}\nexit ${exitCode}` });
    chmodSync(join(folder.path, name), 0o755);
  }
  const post = (name: string, body: object) => backend.call('POST', `/api/shell/${name}`, body);
  // With a shell in between, this name would be expanded at `$(a)`, split at the spaces and cut at
  // the semicolon.
  const file_path = join(folder.path, '$(a) b; c.txt');
  writeFiles(folder.path, { '$(a) b; c.txt': '', log: '' });

  test('an address or a path reaches the opener as one argument', async () => {
    for (const [name, body, argument] of [
      ['open-external', { url: 'https://example.test/?a=$(b)&c=d;e' }, 'https://example.test/?a=$(b)&c=d;e'],
      ['open-external', { url: 'mailto:someone@example.test' }, 'mailto:someone@example.test'],
      ['open-file', { file_path }, file_path],
      // No file manager answers, so the folder is opened instead.
      ['show-item-in-folder', { file_path }, folder.path],
    ] as const) {
      await post(name, body);
      // When a file is revealed, `dbus-send` writes the log first, and only the later `xdg-open`
      // gives the text awaited here.
      await waitFor(`the opener to get ${argument}`, () => readFileSync(log, 'utf8') === `xdg-open|${argument}|`);
    }
  });

  test('what cannot or may not be opened is an error', async () => {
    for (const url of ['file:///etc/passwd', 'javascript:alert(1)', 'smb://host/share', '--help']) {
      await assert.rejects(post('open-external', { url }), { status: 400 });
    }
    await assert.rejects(post('open-file', { file_path: '--help' }), { status: 400 });
    await assert.rejects(post('open-file', { file_path: `${file_path}.gone` }), { code: 'FILE_NOT_FOUND' });
    await assert.rejects(post('open-folder-with', { folder_path: folder.path, tool: 'vscode' }), /exit code 7/);
    // No terminal emulator is on the search path, so nothing is launched and the message lists the
    // names tried.
    await assert.rejects(post('open-folder-with', { folder_path: folder.path, tool: 'terminal' }), /is installed/);
  });

  test('tools are looked up for real', async () => {
    // `vscode` and `terminal` stand for the commands of their job, here `code` and the absent
    // emulators, while the other two are looked up as they are.
    const answers = ['vscode', 'terminal', 'xdg-open', 'nothing'].map((tool) => post('check-tool-installed', { tool }));
    assert.deepEqual(await Promise.all(answers), [true, false, true, false]);
  });
});
