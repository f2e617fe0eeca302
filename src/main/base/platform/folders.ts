import { createHash } from 'node:crypto';
import { mkdirSync, readlinkSync, realpathSync, symlinkSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { lookAt } from '../files/directories.ts';
import { getPlatformServices } from './services.ts';
import { getUserDataOverride, isMultiInstance } from './user-data.ts';

export function getPlatformFolder(name: 'temp' | 'home' | 'userData'): string {
  const { paths } = getPlatformServices();
  return { temp: paths.getTempDir, home: paths.getHomeDir, userData: paths.getDataDir }[name]();
}

/** Where old installations kept their data. */
export function getTempPath(): string {
  return join(getPlatformFolder('temp'), 'kestui');
}

/** The backend's data folder, and the default work folder. */
export function getDataPath(): string {
  return ensureCliSafeSymlink(join(getPlatformFolder('userData'), 'kestui'), getEnvAwareName('.kestui'));
}

export function getConfigPath(): string {
  return ensureCliSafeSymlink(join(getPlatformFolder('userData'), 'config'), getEnvAwareName('.kestui-config'));
}

/** Instances that can run side by side get link names of their own, or one would re-point the other's data. */
export function getEnvAwareName(linkName: string): string {
  const override = getUserDataOverride();
  if (override) return `${linkName}-${createHash('sha256').update(override).digest('hex').slice(0, 8)}`;
  if (getPlatformServices().paths.isPackaged()) return linkName;
  return isMultiInstance() ? `${linkName}-dev-2` : `${linkName}-dev`;
}

/** Command-line tools fail on paths with blanks, and the user-data folder of macOS has one: reach it by a link. */
export function ensureCliSafeSymlink(target: string, linkName: string): string {
  if (!getPlatformServices().paths.needsCliSafeSymlinks()) return target;
  const link = join(getPlatformFolder('home'), linkName);
  try {
    const found = lookAt(link);
    if (found?.isDirectory()) return target;
    mkdirSync(target, { recursive: true });
    if (found?.isSymbolicLink() && readlinkSync(link) === target) return link;
    if (found) unlinkSync(link);
    symlinkSync(target, link);
    return link;
  } catch {
    // The real path serves everything but those tools.
    return target;
  }
}

/** The default path when the input is the same folder, so that picking the folder behind a link keeps the link. */
export function resolveCliSafePath(input: string, defaultPath: string): string {
  try {
    return realpathSync(input) === realpathSync(defaultPath) ? defaultPath : input;
  } catch {
    // A folder that does not exist yet is not the default one.
    return input;
  }
}
