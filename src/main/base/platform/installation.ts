import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { Launcher } from '../../../runtime/index.ts';

const appPath = resolve(import.meta.dirname, '../../../..');
const resourcesPath = join(appPath, 'resources');
const manifest: Record<'name' | 'productName' | 'version', string> = JSON.parse(
  readFileSync(join(appPath, 'package.json'), 'utf8'),
);

/** What this copy of the application is and where its files lie. */
export const installation = {
  appId: manifest.name,
  name: manifest.productName,
  version: manifest.version,
  /** A release carries this marker file; a checkout does not. */
  isPackaged: existsSync(join(resourcesPath, 'packaged')),
  appPath,
  resourcesPath,
  iconPath: join(appPath, 'public/app.png'),
  pageFolder: process.env.ORVEL_WINDOW_DIR ?? join(appPath, 'dist/window'),
  backendFolder: join(appPath, 'dist/backend'),
  canvasFolder: join(appPath, 'dist/canvas'),
  browserDownloadFolder: join(appPath, '.cache/browser'),
};

/** How the system starts this copy, with `args` after the entry. */
export function getLauncher(...args: string[]): Launcher {
  // An update replaces this version. The package's link leads to whichever is installed.
  const link = resolve(appPath, '../../../usr/bin', installation.appId);
  const entry =
    installation.isPackaged && existsSync(link) ? [link] : [process.execPath, join(appPath, 'src/main/main.ts')];
  const command = [...entry, ...args];
  const { appId, name: appName, iconPath } = installation;
  return { appId, appName, iconPath, command };
}
