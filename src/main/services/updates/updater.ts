/*
 * Builds the parts that updates need and wires them to the host's folders, network and events. The
 * manual path gets `checkRelease` and `downloads`, the automatic one gets `service`, and both work
 * from the same channel settings. The current version is settled once, at the start, and shared by
 * the checks, the records and the service. A run that is not packaged can be made to check for
 * updates through an environment variable.
 */
import { networkInterfaces } from 'node:os';
import { join } from 'node:path';
import type { TFunction } from 'i18next';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { parseVersion } from '../../../common/versions.ts';
import { getStandardFolder } from '../../../runtime/index.ts';
import { getPlatformFolder } from '../../base/platform/folders.ts';
import { installation } from '../../base/platform/installation.ts';
import { getPlatformServices } from '../../base/platform/services.ts';
import { type AutoUpdaterOptions, AutoUpdaterService } from './auto-updater.ts';
import { isOnLoopback } from './feed.ts';
import { createInstaller } from './installers.ts';
import { createManualDownloads } from './manual-downloads.ts';
import { findInstallFailure } from './records.ts';
import { checkRelease } from './release.ts';
import { createUpdateClient } from './update-client.ts';

const FORCE_DEV_CHECKS_ENV = 'ORVEL_REZU_FORCE_DEV_AUTO_UPDATE';
const DEBUG_AUTO_UPDATE_CURRENT_VERSION_ENV = 'ORVEL_REZU_DEBUG_AUTO_UPDATE_CURRENT_VERSION';

export type Updater = ReturnType<typeof createUpdater>;

/** Joins both update paths to this host. */
export function createUpdater(
  feedUrl: string,
  t: TFunction,
  startEnvironment: NodeJS.ProcessEnv,
  host: Pick<AutoUpdaterOptions, 'backend' | 'quit'>,
) {
  const { network, paths } = getPlatformServices();
  const channel = { feedUrl, t, fetch: network.fetch };
  const { isPackaged } = installation;
  // A packaged app ignores the variable, and so its version cannot be overridden below either.
  // Nothing but the exact value `1` counts.
  const isCheckForced = !isPackaged && process.env[FORCE_DEV_CHECKS_ENV] === '1';
  const currentVersion = isCheckForced ? readDevelopmentVersion() : installation.version;
  const userDataPath = getPlatformFolder('userData');
  // This path is used twice: the installer is created with it, and `findInstallFailure` reads the
  // end of that log after a hand-over that changed nothing.
  const installerLog = join(paths.getLogsDir(), 'installer.log');
  const installer = createInstaller(installerLog, startEnvironment);
  console.info('Update feed set to CDN provider');
  console.debug('[auto-update] CDN feed configured', { url: feedUrl, platform: process.platform, arch: process.arch });

  // The fields are evaluated in order, so the failure is read from the records before the service
  // exists. An event recorded earlier would become the last one and hide the hand-over.
  return {
    installFailure: findInstallFailure({ userDataPath, currentVersion }, installerLog),
    checkRelease: (allowsPrerelease: boolean) => checkRelease(channel, currentVersion, allowsPrerelease),
    downloads: createManualDownloads(channel, getStandardFolder('downloads'), ipcBridge.update.downloadProgress.emit),
    service: new AutoUpdaterService({
      ...host,
      t,
      isPackaged,
      isCheckForced,
      currentVersion,
      userDataPath,
      installer,
      client: createUpdateClient(channel, join(userDataPath, 'pending-update'), installer.extension),
      // Worked out at each call, since the network can come and go. A feed on loopback needs no
      // network and counts as online by itself.
      isOnline: () => isOnLoopback(new URL(feedUrl)) || hasNetwork(),
      onStatus: ipcBridge.autoUpdate.status.emit,
    }),
  };
}

function readDevelopmentVersion(): string {
  console.warn(`[auto-update] Forced dev auto-update checks enabled by ${FORCE_DEV_CHECKS_ENV}`);
  // When the variable is unset or empty, the installed version is used without a word. A value
  // that does not parse has the same result, but with a warning.
  const value = process.env[DEBUG_AUTO_UPDATE_CURRENT_VERSION_ENV];
  const version = value && parseVersion(value);
  if (version) console.warn(`[auto-update] Debug current version override enabled: ${version}`);
  else if (value) console.warn(`[auto-update] Ignoring invalid ${DEBUG_AUTO_UPDATE_CURRENT_VERSION_ENV}: ${value}`);
  return version || installation.version;
}

function hasNetwork(): boolean {
  return Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal));
}
