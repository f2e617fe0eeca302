import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { UpdateCheckResult, UpdateOffer } from '../../../common/records/update.ts';
import { errorMessage } from '../../../common/values.ts';
import { coerceVersion, isNewerVersion } from '../../../common/versions.ts';

/** Asks both paths. The manual one decides whether the check went well. */
export async function checkForAppUpdate(
  includePrerelease: boolean,
  fallbackVersion: string,
  checkFailedText: string,
): Promise<UpdateCheckResult> {
  const autoUpdateInfo = await askAutomaticPath(includePrerelease);
  try {
    const { success, msg, data } = await ipcBridge.update.check.invoke({ includePrerelease });
    if (!success) return { kind: 'error', message: msg || checkFailedText };

    const currentVersion = data?.currentVersion || fallbackVersion;
    const updateInfo = data?.latest;
    const found = { currentVersion, updateInfo, releasePageUrl: updateInfo?.htmlUrl ?? '' };
    const isNewer = (version = '') => isNewerVersion(version, currentVersion, coerceVersion);
    const autoUpdateAvailable = isNewer(autoUpdateInfo?.version);
    return autoUpdateAvailable || (data?.updateAvailable && isNewer(updateInfo?.version))
      ? { kind: 'available', ...found, autoUpdateAvailable, autoUpdateInfo }
      : { kind: 'upToDate', ...found };
  } catch (error) {
    return { kind: 'error', message: errorMessage(error) };
  }
}

async function askAutomaticPath(includePrerelease: boolean): Promise<UpdateOffer | undefined> {
  try {
    const { success, data } = await ipcBridge.autoUpdate.check.invoke({ includePrerelease });
    return success ? data?.updateInfo : undefined;
  } catch (error) {
    console.warn('Auto-update check error, using manual mode:', error);
    return undefined;
  }
}
