import { existsSync } from 'node:fs';
import { resolve, win32 } from 'node:path';

export function isMultiInstance(): boolean {
  return process.env.KESTUI_MULTI_INSTANCE === '1';
}

export function getDevAppName(): string {
  return isMultiInstance() ? 'KestUi-Dev-2' : 'KestUi-Dev';
}

export function getUserDataOverride(): string | undefined {
  const folder = process.env.ORVEL_REZU_USER_DATA_DIR;
  return folder ? resolve(folder) : undefined;
}

interface UserDataFacts {
  defaultFolder: string;
  overrideFolder?: string | undefined;
  isPackaged: boolean;
  platform?: NodeJS.Platform;
  exists?(path: string): boolean;
}

/** Earlier Windows releases kept their data under another name; whoever has only that folder keeps using it. */
export function resolveUserDataDirectory(facts: UserDataFacts): string {
  const { defaultFolder, overrideFolder, isPackaged, platform = process.platform, exists = existsSync } = facts;
  if (overrideFolder) return overrideFolder;
  if (!isPackaged || platform !== 'win32' || exists(defaultFolder)) return defaultFolder;
  const earlier = win32.join(win32.dirname(defaultFolder), 'KestUi');
  return earlier.toLowerCase() !== defaultFolder.toLowerCase() && exists(earlier) ? earlier : defaultFolder;
}
