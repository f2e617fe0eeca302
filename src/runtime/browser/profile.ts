import { hash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { getSnapName } from '../find-browser.ts';
import { run } from '../system/programs.ts';
import type { DesktopOptions } from '../types.ts';

const ZOOM_PER_LEVEL = 1.2;

const FIRST_PREFERENCES = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  signin: { allowed: false },
  // Without a toolbar to hang on, it covers a corner of the window.
  download_bubble: { partial_view_enabled: false },
};

type ProfileOptions = Pick<DesktopOptions, 'browserPaths' | 'profileFolder'>;

/** A snap may write into no hidden folder of the home folder but has one there for itself. */
export function findProfileFolder(browserPath: string, wanted: string): string {
  const snap = getSnapName(browserPath);
  return snap ? join(homedir(), 'snap', snap, 'common', `profile-${hash('sha256', wanted).slice(0, 12)}`) : wanted;
}

export function listProfileFolders({ browserPaths, profileFolder }: ProfileOptions): Set<string> {
  return new Set([profileFolder, ...browserPaths.map((path) => findProfileFolder(path, profileFolder))]);
}

export function prepareProfile(folder: string, defaultZoom = 1): void {
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  const file = join(folder, 'Default', 'Preferences');
  if (existsSync(file)) return;
  const partition = { default_zoom_level: { x: Math.log(defaultZoom) / Math.log(ZOOM_PER_LEVEL) } };
  writeFileSync(file, JSON.stringify({ ...FIRST_PREFERENCES, partition }));
}

/**
 * Whether a browser is using the profile. The lock of one that was killed is removed: the next browser would believe it
 * for good once the machine has another name, and end whichever browser has got the process id.
 */
export async function isProfileInUse(folder: string): Promise<boolean> {
  const lock = join(folder, 'SingletonLock');
  let holder: string;
  try {
    holder = readlinkSync(lock);
  } catch {
    // Nobody has it, or this system keeps no such link.
    return process.platform === 'win32';
  }
  const command = await readCommand(Number(holder.slice(holder.lastIndexOf('-') + 1)));
  if (command.includes(`--user-data-dir=${folder}`)) return true;
  rmSync(lock, { force: true });
  return false;
}

/** Empty when there is no such process. */
async function readCommand(processId: number): Promise<string> {
  try {
    if (process.platform === 'linux') return readFileSync(`/proc/${processId}/cmdline`, 'utf8');
    return await run(['ps', '-ww', '-o', 'command=', '-p', String(processId)]);
  } catch {
    return '';
  }
}
