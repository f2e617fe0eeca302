/*
 * Turns starting at login on or off for one app id, and tells whether it is on. Windows keeps the
 * command as a value named after the app id under the user's Run key, reached through `reg`; macOS
 * keeps it in a property list in the user's LaunchAgents folder. Nothing is cached here, so each
 * answer comes from the registry or the disk.
 */
import { existsSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Launcher } from '../types.ts';
import { hasErrorCode } from '../values.ts';
import { run } from './programs.ts';
import { toWindowsLine } from './quoting.ts';

const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

/** macOS and Windows. */
export async function isLoginItemEnabled(appId: string): Promise<boolean> {
  if (process.platform !== 'win32') return process.platform === 'darwin' && existsSync(getLaunchAgentFile(appId));
  try {
    await run(['reg', 'query', RUN_KEY, '/v', appId]);
    return true;
  } catch (error) {
    // Exit code 1 is read as "no such value"; other failures, such as a `reg` that cannot be
    // started, are passed on.
    if (hasErrorCode(error, 1)) return false;
    throw error;
  }
}

/** Put an argument of your own into the command to recognise such a start, on macOS too. */
export async function setLoginItem({ appId, command }: Launcher, isEnabled: boolean): Promise<void> {
  if (process.platform === 'darwin') return setLaunchAgent(appId, isEnabled ? command : undefined);
  if (process.platform !== 'win32') throw new Error('Login items exist on macOS and Windows only');
  if (isEnabled) await run(['reg', 'add', RUN_KEY, '/v', appId, '/d', toWindowsLine(command), '/f']);
  else if (await isLoginItemEnabled(appId)) await run(['reg', 'delete', RUN_KEY, '/v', appId, '/f']);
}

async function setLaunchAgent(appId: string, command: readonly string[] | undefined): Promise<void> {
  const file = getLaunchAgentFile(appId);
  // `force` lets this succeed when the file is already gone.
  if (!command) return rm(file, { force: true });
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, JSON.stringify({ Label: appId, ProgramArguments: command, RunAtLoad: true }));
  // Converts the JSON in place, which leaves the escaping for XML to `plutil`.
  await run(['plutil', '-convert', 'xml1', file]);
}

function getLaunchAgentFile(appId: string): string {
  return join(homedir(), 'Library/LaunchAgents', `${appId}.plist`);
}
