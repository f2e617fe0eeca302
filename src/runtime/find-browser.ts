import { accessSync, constants, globSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, delimiter, join, resolve } from 'node:path';
import type { FindBrowserOptions } from './types.ts';

const COMMANDS = ['google-chrome-stable', 'google-chrome', 'chromium', 'chromium-browser', 'microsoft-edge'];
const MAX_SCRIPT_BYTES = 20_000;
const DOWNLOADED = ['chrome/*/*/chrome', 'chrome/*/*/chrome.exe', 'chrome/*/*/*.app/Contents/MacOS/*'];

/**
 * The browsers that could run the windows, the likeliest first. The set-up calls this too, so it loads no other module
 * of ours.
 */
export function findBrowsers({ preferred, downloadFolder }: FindBrowserOptions = {}): string[] {
  if (preferred) {
    const places = basename(preferred) === preferred ? onPath(preferred) : [resolve(preferred)];
    return places.filter(canRun).slice(0, 1);
  }
  const installed = [...COMMANDS.flatMap(onPath), ...getUsualPlaces()];
  const downloaded = downloadFolder ? listDownloads(downloadFolder) : [];
  const found = new Map<string, string>();
  // macOS tells applications apart by their bundle alone. In the person's own Chrome, the Dock would bring up our windows
  // in place of theirs, and links from other programs would open among them.
  const candidates = process.platform === 'darwin' ? [...downloaded, ...installed] : [...installed, ...downloaded];
  for (const path of candidates.filter(canRun)) {
    const command = findSnapCommand(path) ?? path;
    // Several names and folders may lead to one browser, but all snaps lead to the program that starts them.
    const identity = getSnapName(command) ?? realpathSync(command);
    if (!found.has(identity)) found.set(identity, command);
  }
  // A snap is confined to a few folders, so any other browser is the safer choice.
  return [...found.values()].sort((a, b) => Number(isSnap(a)) - Number(isSnap(b)));
}

export function getSnapName(command: string): string | undefined {
  return /^\/snap\/bin\/([^./]+)/.exec(command)?.[1];
}

const isSnap = (command: string) => getSnapName(command) !== undefined;

/** Ubuntu's package for a browser may be a script that starts the snap. */
function findSnapCommand(path: string): string | undefined {
  if (process.platform !== 'linux' || statSync(path).size > MAX_SCRIPT_BYTES) return undefined;
  return /^\s*exec (\/snap\/bin\/\S+)/m.exec(readFileSync(path, 'latin1'))?.[1];
}

export function hasDisplay(): boolean {
  if (process.platform === 'darwin' || process.platform === 'win32') return true;
  return Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

function onPath(command: string): string[] {
  const file = process.platform === 'win32' && !/\.exe$/i.test(command) ? `${command}.exe` : command;
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, file));
}

function getUsualPlaces(): string[] {
  if (process.platform === 'darwin') {
    const folders = ['/Applications', join(homedir(), 'Applications')];
    return ['Google Chrome', 'Chromium', 'Microsoft Edge'].flatMap((name) =>
      folders.map((folder) => join(folder, `${name}.app/Contents/MacOS`, name)),
    );
  }
  if (process.platform === 'win32') {
    const folders = ['LOCALAPPDATA', 'ProgramFiles', 'ProgramFiles(x86)'].flatMap((name) => process.env[name] ?? []);
    return [
      'Google/Chrome/Application/chrome.exe',
      'Chromium/Application/chrome.exe',
      'Microsoft/Edge/Application/msedge.exe',
    ].flatMap((file) => folders.map((folder) => join(folder, file)));
  }
  return ['/opt/google/chrome/google-chrome', '/opt/microsoft/msedge/microsoft-edge'];
}

/** Newest first. */
function listDownloads(folder: string): string[] {
  return globSync(DOWNLOADED, { cwd: folder })
    .sort((a, b) => b.localeCompare(a, 'en', { numeric: true }))
    .map((file) => resolve(folder, file));
}

function canRun(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    // Most candidates do not exist.
    return false;
  }
}
