import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { run } from './run.ts';

const LOCK_TIMEOUT_S = 120;

/** Installs what is missing of `debian-packages.txt`. Where that cannot be done, the tests concerned say so. */
export async function ensureTestTools(): Promise<void> {
  if (!canUseApt()) return;
  const list = readFileSync(join(import.meta.dirname, 'debian-packages.txt'), 'utf8');
  const missing = (list.match(/^[^#\s]+/gm) ?? []).filter((name) => !isInstalled(name));
  if (missing.length > 0) await installWithApt(missing);
}

/** Does nothing on a machine without apt, or without the right to use it. */
export async function installWithApt(packages: readonly string[]): Promise<void> {
  if (!canUseApt()) return;
  console.log(`Installing ${packages.join(', ')}…`);
  await run('apt-get', ['update', '-qq']);
  await run(
    'apt-get',
    ['install', '-qq', '--no-install-recommends', '-o', `DPkg::Lock::Timeout=${LOCK_TIMEOUT_S}`, ...packages],
    { DEBIAN_FRONTEND: 'noninteractive' },
  );
}

function canUseApt(): boolean {
  return process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');
}

function isInstalled(name: string): boolean {
  const { stdout } = spawnSync('dpkg-query', ['--status', name], { encoding: 'utf8' });
  return /^Status: \w+ ok installed$/m.test(stdout);
}
