/*
 * Turns a failure of the backend's start into what a dialog needs: its kind, a description and
 * sometimes a detail. A reason is first narrowed to a fatal one, then mapped to a kind, and the
 * kind leads to the section of its texts and to the traits that choose hint and buttons. It reads
 * no translations itself; the caller passes in `translate`, so the same rules serve whoever holds
 * a translator.
 */
import type {
  BackendStartupFailureInfo,
  BackendStartupFailureReason,
} from '../../../common/records/startup-failure.ts';

export const STARTUP_TEXTS = 'common.backendStartup';

interface StartupDialogTraits {
  /** Where its texts are, below `STARTUP_TEXTS`. */
  section: string;
  /**
   * Its section must then have a `diagnosticsHint` text, which the dialog shows in place of a
   * detail.
   */
  hasHint?: boolean;
  /**
   * Goes before `offersRestart` where both are set, as the dialog has one footer.
   */
  offersRebuild?: boolean;
  /** The failure's text advises a restart. */
  offersRestart?: boolean;
}

/**
 * Left without a type annotation so that its keys can form `StartupDialogKind`; annotated, the
 * names would have to be listed twice.
 */
const KINDS = {
  incomplete_installation: { section: 'incompleteInstallation' },
  data_migration: { section: 'dataMigration' },
  database_newer_than_app: { section: 'databaseNewerThanApp' },
  local_data_repair: { section: 'localDataRepair' },
  recoverable_database_corruption: { section: 'recoverableDatabaseCorruption', hasHint: true, offersRebuild: true },
  transient_concurrent_startup: { section: 'transientConcurrentStartup', hasHint: true, offersRestart: true },
  startup_directory: { section: 'startupDirectory', offersRestart: true },
  disk_full: { section: 'diskFull', offersRestart: true },
  backend_exited: { section: 'exited', offersRestart: true },
  port_report_timeout: { section: 'portReportTimeout', offersRestart: true },
  startup_failed: { section: 'startupFailed', offersRestart: true },
  incompatible_runtime: { section: 'incompatibleRuntime' },
  package_architecture_mismatch: { section: 'packageArchitectureMismatch' },
};

export type StartupDialogKind = keyof typeof KINDS;
/**
 * The same object under a wider type, which lets readers ask any kind for the optional traits.
 */
export const STARTUP_DIALOG_KINDS: Record<StartupDialogKind, StartupDialogTraits> = KINDS;

/**
 * A slow start may still succeed, so it has no dialog kind and needs no entry in the map below.
 */
type FatalReason = Exclude<BackendStartupFailureReason, 'backend_startup_pending_slow'>;
export type FatalStartupFailure = BackendStartupFailureInfo & { reason: FatalReason };

/**
 * A new fatal reason does not compile until it has a kind here. No reason leads to `disk_full`;
 * that comes from the directory issue in `describeFailure`.
 */
const KIND_OF_REASON: Record<FatalReason, StartupDialogKind> = {
  backend_incomplete_installation: 'incomplete_installation',
  backend_data_migration_failed: 'data_migration',
  backend_database_newer_than_app: 'database_newer_than_app',
  backend_local_data_repair_failed: 'local_data_repair',
  backend_recoverable_database_corruption: 'recoverable_database_corruption',
  backend_transient_concurrent_startup: 'transient_concurrent_startup',
  backend_startup_directory_unavailable: 'startup_directory',
  backend_startup_exited: 'backend_exited',
  backend_startup_port_report_timeout: 'port_report_timeout',
  backend_startup_failed: 'startup_failed',
  backend_incompatible_runtime: 'incompatible_runtime',
  backend_package_architecture_mismatch: 'package_architecture_mismatch',
};

export function isFatalBackendStartupReason(reason: string): reason is FatalReason {
  // Own keys only: with `in`, a reason such as "toString" would pass and then find no kind.
  return Object.hasOwn(KIND_OF_REASON, reason);
}

export function isFatalFailure(failure: BackendStartupFailureInfo): failure is FatalStartupFailure {
  return isFatalBackendStartupReason(failure.reason);
}

/** The dialog's kind, its paragraph, and a smaller second one where there is more to say. */
export function describeFailure(
  failure: FatalStartupFailure,
  translate: (key: string, values: Record<string, string>) => string,
): { kind: StartupDialogKind; description: string; detail?: string } {
  // A full disk wins over the reason, since its text tells the person more exactly what to do.
  const kind = failure.startupDirectoryIssueKind === 'disk_full' ? 'disk_full' : KIND_OF_REASON[failure.reason];
  // For the kind `backend_exited`, the name "description" becomes
  // "common.backendStartup.exited.description".
  const text = (name: string, values: Record<string, string> = {}) =>
    translate(`${STARTUP_TEXTS}.${KINDS[kind].section}.${name}`, values);

  if (kind === 'package_architecture_mismatch') {
    // The defaults fill in for undefined fields only, so the sentence has no gaps when the failure
    // does not carry them.
    const { packageArch = 'x64', deviceArch = 'arm64', expectedDownloadArch: expectedArch = 'arm64' } = failure;
    return { kind, description: text('description', { packageArch, deviceArch, expectedArch }) };
  }
  // With an unknown or empty version it falls through to the plain description at the end.
  if (kind === 'database_newer_than_app' && failure.appVersion) {
    return { kind, description: text('descriptionWithVersion', { currentVersion: failure.appVersion }) };
  }
  if (kind === 'incompatible_runtime' && failure.requiredVersions?.length) {
    // The versions 2.28 and 2.34 become "GLIBC_2.28, GLIBC_2.34".
    const versions = failure.requiredVersions.map((version) => `GLIBC_${version}`).join(', ');
    return { kind, description: text('description'), detail: text('requiredVersions', { versions }) };
  }
  return { kind, description: text('description') };
}
