import { accessSync, constants, globSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, delimiter, join, resolve } from 'node:path';
import type { FindBrowserOptions } from './types.ts';

const COMMANDS = ['google-chrome-stable', 'google-chrome', 'chromium', 'chromium-browser', 'microsoft-edge'];
const DOWNLOADED = ['chrome/*/*/chrome', 'chrome/*/*/chrome.exe', 'chrome/*/*/*.app/Contents/MacOS/*'];

/** The path of a browser that can run the windows. The set-up calls this too, so it loads no other module of ours. */
export function findBrowser({ preferred, downloadFolder }: FindBrowserOptions = {}): string | undefined {
  if (preferred) return (basename(preferred) === preferred ? onPath(preferred) : [resolve(preferred)]).find(canRun);
  const installed = [...COMMANDS.flatMap(onPath), ...getUsualPlaces()].find(canRun);
  return installed ?? (downloadFolder ? listDownloads(downloadFolder).find(canRun) : undefined);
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
