/*
 * Turns the name of a standard folder into a path. Home and temp come straight from Node and the
 * application data folder depends on the platform. The three user folders are looked up in the
 * desktop's settings file, with the English name under the home folder as the fallback.
 */
import { existsSync, readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { StandardFolder } from '../types.ts';

const USER_FOLDERS = {
  desktop: { name: 'Desktop', xdgKey: 'XDG_DESKTOP_DIR' },
  documents: { name: 'Documents', xdgKey: 'XDG_DOCUMENTS_DIR' },
  downloads: { name: 'Downloads', xdgKey: 'XDG_DOWNLOAD_DIR' },
};

export function getStandardFolder(folder: StandardFolder): string {
  if (folder === 'home') return homedir();
  if (folder === 'temp') return tmpdir();
  if (folder === 'appData') return getAppDataFolder();
  const { name, xdgKey } = USER_FOLDERS[folder];
  return readXdgFolder(xdgKey) ?? join(homedir(), name);
}

/** Where the system keeps an application's logs, when it has such a place (macOS). */
export function getLogsFolder(appName: string): string | undefined {
  return process.platform === 'darwin' ? join(homedir(), 'Library/Logs', appName) : undefined;
}

function getAppDataFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support');
  // An empty variable counts as unset here and on Linux.
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData/Roaming');
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** Linux desktops name these folders in the person's language. */
function readXdgFolder(key: string): string | undefined {
  const file = join(getAppDataFolder(), 'user-dirs.dirs');
  if (!existsSync(file)) return undefined;
  // With the home folder /home/ada, the line XDG_DOWNLOAD_DIR="$HOME/Descargas" gives
  // /home/ada/Descargas. `homedir` is passed as a function so that a dollar sign in its path is
  // taken literally.
  return new RegExp(`^${key}="(.+)"$`, 'm').exec(readFileSync(file, 'utf8'))?.[1]?.replace(/^\$HOME/, homedir);
}
