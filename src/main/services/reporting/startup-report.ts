/*
 * Turns a failed start of the backend into tags and contexts for a report. The error is
 * classified, the update diagnostics are read from the user-data folder, and both are gathered
 * into one set of facts, from which absent ones are dropped before the rest become prefixed text.
 * Health-check numbers become buckets and the install path becomes a kind, which keeps the
 * distinct tag values few. The contexts carry the details as they were given.
 */
import { isRecord, withoutAbsent } from '../../../common/values.ts';
import { type Details, textOf } from '../../backend/process/details.ts';
import {
  collectBackendInstallDiagnostics,
  readAutoUpdateDiagnostics,
} from '../../backend/process/install-diagnostics.ts';
import { classifyBackendStartupFailure } from '../../backend/process/startup-failure.ts';
import { getPlatformFolder } from '../../base/platform/folders.ts';
import { installation } from '../../base/platform/installation.ts';

/** Each name with the greatest value that it takes. */
type Buckets = [bound: number, name: string][];

/**
 * Bounds are inclusive and must ascend, since the first one that fits wins. Infinity has to stand
 * last to catch the rest.
 */
const ATTEMPT_BUCKETS: Buckets = [
  [1, '1'],
  [25, '2-25'],
  [75, '26-75'],
  [150, '76-150'],
  [Infinity, '151+'],
];
const DURATION_BUCKETS: Buckets = [
  [0, '0ms'],
  [1_000, '1s_or_less'],
  [10_000, '1s_to_10s'],
  [60_000, '10s_to_60s'],
  [Infinity, 'over_60s'],
];

/** The tags and contexts of the report on a backend that did not start. */
export function describeStartupFailure(
  error: unknown,
  userDataPath = getPlatformFolder('userData'),
  nowMs = Date.now(),
) {
  // An error without a record of details leaves given undefined, so its context is dropped, while
  // the empty object keeps the lookups below working.
  const given = isRecord(error) && isRecord(error.details) ? error.details : undefined;
  const details: Details = given ?? {};
  const info = classifyBackendStartupFailure(error);
  const update = readAutoUpdateDiagnostics(userDataPath);
  const { version: appVersion, isPackaged, resourcesPath } = installation;
  // A date that cannot be parsed makes this NaN. The comparison with 0 below is then false, as it
  // is for a negative difference, and the tag is omitted.
  const sinceInstallMs = nowMs - Date.parse(update?.lastQuitAndInstallAt ?? '');

  const facts = withoutAbsent({
    reason: info.reason,
    runtime: info.runtime,
    package_arch: info.packageArch,
    device_arch: info.deviceArch,
    expected_download_arch: info.expectedDownloadArch,
    rosetta_translated: info.isRosettaTranslated,
    stage: textOf(details.stage),
    boundary_code: info.backendBoundaryCode,
    boundary_stage: info.backendBoundaryStage,
    local_data_issue_kind: info.localDataIssueKind,
    incomplete_installation_kind: info.incompleteInstallationKind,
    missing_bundled_dir: info.missingBundledKestcoreDir,
    missing_runtime_dir: info.missingRuntimeDir,
    missing_binary: info.missingBackendBinary,
    missing_hub_dir: info.missingHubDir,
    missing_pet_states_dir: info.missingPetStatesDir,
    missing_pwa_dir: info.missingPwaDir,
    install_path_kind: getInstallPathKind(textOf(details.resourcesPath)),
    last_update_status: textOf(update?.lastEvent?.status),
    health_polling_delayed:
      typeof details.healthCheckPollingDelayed === 'boolean' ? details.healthCheckPollingDelayed : undefined,
    health_attempts_bucket: toBucket(details.healthCheckAttempts, ATTEMPT_BUCKETS),
    health_attempt_deficit_bucket: toBucket(details.healthCheckAttemptDeficit, ATTEMPT_BUCKETS),
    health_timeout_overrun_bucket: toBucket(details.healthCheckTimeoutOverrunMs, DURATION_BUCKETS),
    health_max_attempt_gap_bucket: toBucket(details.healthCheckMaxAttemptGapMs, DURATION_BUCKETS),
    seconds_since_quit_and_install: sinceInstallMs >= 0 ? Math.floor(sinceInstallMs / 1_000) : undefined,
  });
  const tags: Record<string, string> = { 'kestui.failure': 'backend_startup' };
  // String would turn undefined into the text "undefined", so absent facts must be gone by now.
  for (const [name, value] of Object.entries(facts)) tags[`kestui.backend_startup.${name}`] = String(value);

  const contexts = withoutAbsent({
    kestcore_startup: given,
    kestcore_startup_classification: { ...info },
    kestcore_install_diagnostics: collectBackendInstallDiagnostics(details, { appVersion, isPackaged, resourcesPath }),
    auto_update_diagnostics: update && { ...update },
  });
  return { tags, contexts, extra: contexts };
}

export function getInstallPathKind(resourcesPath: string | undefined): string | undefined {
  if (!resourcesPath) return undefined;
  // Slashes and case are evened out for the Windows checks alone:
  // C:/Users/A/AppData/Local/Programs/KestUI/resources matches. The later checks use the path as
  // it was given.
  const onWindows = resourcesPath.replaceAll('/', '\\').toLowerCase();
  if (onWindows.includes(String.raw`\appdata\local\programs\kestui\resources`)) return 'user_local_programs';
  if (/\\program files(?: \(x86\))?\\kestui\\resources/.test(onWindows)) return 'program_files';
  if (resourcesPath.startsWith('/Applications/') && resourcesPath.includes('.app/Contents/Resources'))
    return 'mac_applications';
  return resourcesPath.startsWith('/opt/') ? 'linux_opt' : 'custom';
}

/**
 * Takes the first bound that is not below the value: 1_001 ms passes 0 and 1_000 and stops at
 * 10_000, which gives 1s_to_10s. Anything but a finite number gives undefined, and so no tag.
 */
function toBucket(value: unknown, buckets: Buckets): string | undefined {
  return typeof value === 'number' && Number.isFinite(value)
    ? buckets.find(([bound]) => value <= bound)?.[1]
    : undefined;
}
