/*
 * Puts together the host's services for paths, workers, power, notifications and network. The data
 * folder is settled and created first, because the paths and the environment of each worker depend
 * on it. Power requests are tracked by number, so that callers hold a plain id while the blocker
 * behind it stays in here.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import {
  getLogsFolder,
  getStandardFolder,
  type KeepAwakeKind,
  keepAwake,
  showNotification,
} from '../../../runtime/index.ts';
import { installation } from './installation.ts';
import type { PlatformServices } from './types.ts';
import { getDevAppName, getUserDataOverride, resolveUserDataDirectory } from './user-data.ts';
import { forkWorker } from './worker.ts';

/** The services of the host process. Settles and creates the user-data folder. */
export function DesktopPlatformServices(): PlatformServices {
  const { isPackaged, name: appName, iconPath } = installation;
  // Outside a package another name is used, for the data folder and the logs alike, while
  // `getName` goes on answering the application's name.
  const folderName = isPackaged ? appName : getDevAppName();
  const overrideFolder = getUserDataOverride();
  const defaultFolder = join(getStandardFolder('appData'), folderName);
  const dataDir = resolveUserDataDirectory({ defaultFolder, overrideFolder, isPackaged });
  // The mode applies only to a folder made here; one that exists keeps its own.
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });

  return {
    paths: {
      getDataDir: () => dataDir,
      getTempDir: () => getStandardFolder('temp'),
      getHomeDir: () => getStandardFolder('home'),
      // An isolated profile keeps its logs to itself too.
      getLogsDir: () => (overrideFolder ? undefined : getLogsFolder(folderName)) ?? join(dataDir, 'logs'),
      getAppPath: () => installation.appPath,
      isPackaged: () => isPackaged,
      getSystemPath: getStandardFolder,
      getName: () => appName,
      getVersion: () => installation.version,
      needsCliSafeSymlinks: () => process.platform === 'darwin',
    },
    worker: {
      // Values in `env` win over `DATA_DIR`, including one inherited from the host when the caller
      // passes no environment.
      fork: (modulePath, args, { cwd, env = process.env } = {}) =>
        forkWorker(modulePath, args, { cwd, env: { DATA_DIR: dataDir, ...env } }),
    },
    power: createPowerControl(appName),
    notification: { send: (notice) => showNotification({ ...notice, appName, iconPath }) },
    network: { fetch: (address, options) => fetch(address, options) },
  };
}

function createPowerControl(appName: string): PlatformServices['power'] {
  const blockers = new Map<number | null, ReturnType<typeof keepAwake>>();
  let lastId = 0;

  function block(kind: KeepAwakeKind): number {
    // Ids start at 1 and are not used again, so a late release cannot end somebody else's request.
    blockers.set(++lastId, keepAwake(kind, appName));
    return lastId;
  }

  return {
    preventSleep: () => block('prevent-app-suspension'),
    preventDisplaySleep: () => block('prevent-display-sleep'),
    // False as well for an id that was released or never given out.
    isHeld: (id) => blockers.get(id)?.isHeld() ?? false,
    allowSleep(id) {
      blockers.get(id)?.allowSleep();
      // Forgotten after the release, so that a second call with the same id does nothing.
      blockers.delete(id);
    },
  };
}
