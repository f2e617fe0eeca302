/*
 * Turns whatever a failed start threw into one reason and the fields that belong to it. The
 * structured details and one text, joined from the messages and the output tails, pass down a
 * chain of classifiers, where undefined hands over to the next. Precise causes come before the
 * bare outcome of the start, so an exit is reported as such only when nothing better explains it.
 * No state is kept between calls.
 */
import type {
  BackendStartupFailureInfo,
  BackendStartupFailureReason,
} from '../../../common/records/startup-failure.ts';
import { isRecord, withoutAbsent } from '../../../common/values.ts';
import { type Details, textOf } from './details.ts';
import { classifyIncompleteInstallation } from './incomplete-installation.ts';
import { messageOf, PEER_ALREADY_RUNNING_BOUNDARY_CODE } from './startup-error.ts';

type Verdict = BackendStartupFailureInfo | undefined;

const GLIBC_NOT_FOUND_RE = near(/GLIBC_\d+\.\d+/, /not found/);
const DISK_FULL_RE = /\b(?:ENOSPC|EDQUOT)\b|disk is full|no space left/i;
const STARTUP_DIRECTORY_PERMISSION_RE = /\b(?:EACCES|EPERM)\b|permission denied|operation not permitted/i;
const STARTUP_DIRECTORY_UNAVAILABLE_RES = [
  /startup directory preparation failed/i,
  near(/\b(?:ENOENT|ENOTDIR|EEXIST)\b/, /\bmkdir\b/),
];
/**
 * All four must be found, in any order and anywhere in the text, as each alone is too common to
 * prove the case.
 */
const UNREADABLE_AGENT_METADATA_RES = [
  /\bload agent_metadata\b/i,
  /\bDatabase query failed\b/i,
  /\binvalid utf-?8\b/i,
  /\b(?:agent_capabilities|auth_methods|config_options|available_(?:modes|models|commands))\b/i,
];

/** By the backend's code and stage, joined with a blank. */
const BOUNDARY_REASONS: Record<string, BackendStartupFailureReason> = {
  'BOOTSTRAP_SERVER_FAILED router.assistant.bootstrap.concurrency_contended': 'backend_transient_concurrent_startup',
  'BOOTSTRAP_DATA_INIT_FAILED database.newer_than_app': 'backend_database_newer_than_app',
  'BOOTSTRAP_DATA_INIT_FAILED database.recoverable_corruption': 'backend_recoverable_database_corruption',
  'BOOTSTRAP_DATA_INIT_FAILED database.migration': 'backend_data_migration_failed',
  'BOOTSTRAP_DATA_INIT_FAILED database.schema_repair': 'backend_data_migration_failed',
};

/** Gives any start-up error exactly one reason that the user can act on. The first test that applies decides. */
export function classifyBackendStartupFailure(error: unknown): BackendStartupFailureInfo {
  // Details that are no record, such as the number 3, count as empty, so the classifiers can read
  // fields without a check.
  const details = isRecord(error) && isRecord(error.details) ? error.details : {};
  const text = [messageOf(error), details.causeMessage, details.stderrTail, details.stdoutTail]
    .filter((piece) => typeof piece === 'string')
    .join('\n');
  return withoutAbsent(
    classifyPackageArchitectureMismatch(details) ??
      classifyIncompleteInstallation(details) ??
      classifyStartupDirectoryFailure(details, text) ??
      classifyIncompatibleRuntime(text) ??
      classifyBoundaryError(details, text) ??
      classifyOutcome(details) ?? { reason: 'backend_startup_failed', ...boundaryOf(details) },
  );
}

/**
 * The stage is set by the architecture check that runs before the supervisor is asked to start,
 * which is why StartupStage does not list it.
 */
function classifyPackageArchitectureMismatch(details: Details): Verdict {
  if (details.stage !== 'startup_architecture_check') return undefined;
  return {
    reason: 'backend_package_architecture_mismatch',
    packageArch: textOf(details.packageArch),
    deviceArch: textOf(details.deviceArch),
    expectedDownloadArch: textOf(details.expectedDownloadArch),
    isRosettaTranslated: typeof details.isRosettaTranslated === 'boolean' ? details.isRosettaTranslated : undefined,
  };
}

function classifyStartupDirectoryFailure(details: Details, text: string): Verdict {
  const reason = 'backend_startup_directory_unavailable';
  // Tested before the stage, since a disk can also fill up while the backend runs: 'database or
  // disk is full' after an early exit still gives disk_full.
  if (DISK_FULL_RE.test(text)) return { reason, startupDirectoryIssueKind: 'disk_full' };
  // From here on the words are trusted only at the spawn stage. In the output of a running
  // backend, EACCES may concern any file.
  if (details.stage !== 'spawn') return undefined;
  if (STARTUP_DIRECTORY_PERMISSION_RE.test(text)) return { reason, startupDirectoryIssueKind: 'permission_denied' };
  if (!STARTUP_DIRECTORY_UNAVAILABLE_RES.some((pattern) => pattern.test(text))) return undefined;
  return { reason, startupDirectoryIssueKind: 'missing_or_unavailable_directory' };
}

function classifyIncompatibleRuntime(text: string): Verdict {
  if (!GLIBC_NOT_FOUND_RE.test(text)) return undefined;
  const versions = new Set(text.match(/(?<=GLIBC_)\d+\.\d+/gi));
  // Compared as numbers, so that 2.34, 2.9 and 2.28 become 2.9, 2.28, 2.34. Plain text order would
  // put 2.9 last.
  const requiredVersions = [...versions].sort((one, other) => one.localeCompare(other, 'en', { numeric: true }));
  return { reason: 'backend_incompatible_runtime', runtime: 'glibc', requiredVersions };
}

function classifyBoundaryError(details: Details, text: string): Verdict {
  const boundary = boundaryOf(details);
  const key = `${boundary.backendBoundaryCode} ${boundary.backendBoundaryStage}`;
  if (
    key === 'BOOTSTRAP_SERVICE_INIT_FAILED services.init' &&
    UNREADABLE_AGENT_METADATA_RES.every((pattern) => pattern.test(text))
  ) {
    const localDataIssueKind = 'agent_metadata_invalid_utf8';
    return { reason: 'backend_local_data_repair_failed', ...boundary, localDataIssueKind };
  }
  // A peer is recognised by its code alone, whatever the stage says.
  const isPeer = boundary.backendBoundaryCode === PEER_ALREADY_RUNNING_BOUNDARY_CODE;
  const reason = isPeer ? 'backend_transient_concurrent_startup' : BOUNDARY_REASONS[key];
  // An unknown pair gives undefined and leaves the decision to the outcome: database.open after
  // listening ends as backend_startup_exited, while database.schema_repair has already been named
  // here.
  return reason && { reason, ...boundary };
}

function classifyOutcome({ stage, serverListeningObserved, healthTimeoutKeptAlive }: Details): Verdict {
  if (stage === 'listen_timeout') return { reason: 'backend_startup_port_report_timeout' };
  // Past this line the backend had opened its port. An exit before that point falls through to the
  // plain failure, which still shows the boundary fields.
  if (serverListeningObserved !== true) return undefined;
  if (stage === 'health_timeout' && healthTimeoutKeptAlive === true) return { reason: 'backend_startup_pending_slow' };
  return stage === 'early_exit' ? { reason: 'backend_startup_exited' } : undefined;
}

function boundaryOf(details: Details) {
  return {
    backendBoundaryCode: textOf(details.backendBoundaryCode),
    backendBoundaryStage: textOf(details.backendBoundaryStage),
  };
}

/** Finds both expressions, in either order, with at most 160 characters between them. */
function near({ source: one }: RegExp, { source: other }: RegExp): RegExp {
  // Only the sources are taken over, so the flags are set here: letter case is ignored and the dot
  // also matches line breaks. An expression with alternatives must group them itself, or its bar
  // would split the whole pattern.
  return new RegExp(`${one}.{0,160}${other}|${other}.{0,160}${one}`, 'is');
}
