import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { callHost } from './host-calls.ts';
import { writeFiles } from './temporary-folder.ts';
import { needsLinuxTools } from './tools.ts';

export const NEEDS_DPKG = needsLinuxTools('dpkg', 'dpkg-deb', 'setpriv');

const run = promisify(execFile);

/** Installs a package into `root` as into a system, and leaves it in a folder that the application cannot write to. */
export async function installPackage(packagePath: string, root: string) {
  writeFiles(root, { 'var/lib/dpkg/status': '' });
  for (const name of ['info', 'updates']) mkdirSync(join(root, 'var/lib/dpkg', name));
  const env = {
    DPKG_ROOT: root,
    DPKG_FORCE: 'not-root,depends,unsafe-io,script-chrootless,downgrade',
    PATH: `${process.env.PATH}:/usr/sbin:/sbin`,
  };
  const dpkg = (...args: string[]) =>
    run('dpkg', ['--log', join(root, 'dpkg.log'), ...args], { env: { ...process.env, ...env } });
  const install = (path: string) => dpkg('-i', path);
  await install(packagePath);
  const setWritable = (mode: string) => run('chmod', ['-R', mode, join(root, 'opt')]);
  await setWritable('a-w');

  // Root writes anywhere, until it gives that right up.
  const restraint = process.getuid?.() === 0 ? ['setpriv', '--bounding-set=-dac_override', '--inh-caps=-all'] : [];
  const unlock = async () => void (existsSync(join(root, 'opt')) && (await setWritable('u+w')));
  const command = [...restraint, join(root, 'usr/bin/orvel-rure')];
  return { env, command, install, remove: () => dpkg('-r', 'orvel-rure'), unlock, [Symbol.asyncDispose]: unlock };
}

/** The canvas's pages lie in another place in each edition. */
export async function assertCanvasIsServed(page: Page): Promise<void> {
  const { data } = Object(await callHost(page, 'canvas.engine.open', { providers: [] }));
  assert.equal((await fetch(data.url)).status, 200);
}
