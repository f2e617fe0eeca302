/*
 * Decides from the facts of a failed executable lookup whether the installation is incomplete, and
 * names the absent folders and files. It answers only for the `resolve_binary` stage of a packaged
 * application whose resources listing holds a marker entry. Otherwise, or when nothing is found
 * missing, the result is undefined. Folder names in the listings end with a slash and file names
 * do not, so the comparisons depend on that spelling.
 */
import type { BackendStartupFailureInfo } from '../../../common/records/startup-failure.ts';
import { BUNDLED_BACKEND_DIR, MAX_REPORTED_DIR_ENTRIES } from './binary.ts';
import { type Details, textListOf, textOf } from './details.ts';

/** Only the resources folder of an installed application holds one of these: a release's marker file, its archive, or that unpacked. */
const PACKAGED_APP_MARKER_ENTRIES = ['packaged', 'app.pack', 'app/'];

/** Reads from the listings of a failed executable lookup what the installation lacks. */
export function classifyIncompleteInstallation(details: Details): BackendStartupFailureInfo | undefined {
  const resources = textListOf(details.resourcesDirEntries);
  if (details.stage !== 'resolve_binary' || details.isPackaged !== true) return undefined;
  if (!resources?.some((name) => PACKAGED_APP_MARKER_ENTRIES.includes(name))) return undefined;

  const runtimeKey = textOf(details.runtimeKey);
  const binaryName = textOf(details.binaryName);
  const bundledDir = `${BUNDLED_BACKEND_DIR}/`;
  const runtimeDir = `${bundledDir}${runtimeKey}/`;
  // Falsy unless the runtime folder is known to exist and its listing is a list of strings;
  // without such a listing `ifLacking` reports nothing.
  const runtimeEntries = runtimeKey && details.runtimeDirExists === true && textListOf(details.runtimeDirEntries);
  const ifLacking = (name: string | undefined) =>
    name && runtimeEntries && !runtimeEntries.includes(name) ? [runtimeDir + name] : [];

  const missingBundledKestcoreDir = !resources.includes(bundledDir);
  const missingRuntimeDir = details.runtimeDirExists === false && runtimeKey !== undefined;
  const missingFolders = [
    ...(missingBundledKestcoreDir ? [bundledDir] : []),
    ...(missingRuntimeDir ? [runtimeDir] : []),
    ...ifLacking('managed-resources/'),
  ];
  const missingResources = [...missingFolders, ...ifLacking(binaryName)];
  // The `hub/`, `pet-states/` and `pwa/` folders are not counted here: their absence adds detail
  // to a failure but does not make one.
  if (missingResources.length === 0) return undefined;

  const isMissing = (name: string) => {
    if (resources.includes(name)) return false;
    // A listing that may have been cut proves nothing.
    return resources.length < MAX_REPORTED_DIR_ENTRIES ? true : undefined;
  };
  // A missing folder outranks a missing executable: when both `managed-resources/` and the binary
  // are lacking, the kind is `missing_directory_resources`.
  return {
    reason: 'backend_incomplete_installation',
    incompleteInstallationKind: missingFolders.length > 0 ? 'missing_directory_resources' : 'missing_backend_binary',
    missingResources,
    missingBackendBinary: true,
    missingBundledKestcoreDir,
    missingRuntimeDir,
    missingHubDir: isMissing('hub/'),
    missingPetStatesDir: isMissing('pet-states/'),
    missingPwaDir: isMissing('pwa/'),
  };
}
