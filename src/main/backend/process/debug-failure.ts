/*
 * Turns the `KESTUI_DEBUG_BACKEND_STARTUP_FAILURE` environment variable into a ready-made failure
 * record. Its value is compared with the `reason` of the entries in a fixed table, and the
 * matching entry is returned. An unset variable gives nothing silently; a disallowed or unknown
 * value gives nothing and logs a warning.
 */
import type { BackendStartupFailureInfo } from '../../../common/records/startup-failure.ts';

/**
 * The mismatch sample needs two different architectures: an arm64 process reports an x64 package,
 * and any other process reports an x64 device with an arm64 package.
 */
const [deviceArch, packageArch] = process.arch === 'arm64' ? ['arm64', 'x64'] : ['x64', 'arm64'];

const DEBUG_FAILURES: BackendStartupFailureInfo[] = [
  { reason: 'backend_incompatible_runtime', runtime: 'glibc', requiredVersions: ['2.28'] },
  { reason: 'backend_package_architecture_mismatch', deviceArch, expectedDownloadArch: deviceArch, packageArch },
  {
    reason: 'backend_startup_failed',
    backendBoundaryCode: 'E2E_DEBUG_BACKEND_STARTUP_FAILURE',
    backendBoundaryStage: 'debug_injection',
  },
  {
    reason: 'backend_incomplete_installation',
    incompleteInstallationKind: 'missing_directory_resources',
    missingRuntimeDir: true,
    missingResources: ['managed node runtime', 'ACP adapters'],
  },
  { reason: 'backend_startup_pending_slow' },
  { reason: 'backend_startup_exited' },
  { reason: 'backend_startup_port_report_timeout' },
];

/** The failure that a developer asked for, to look at its screen without breaking a backend. */
export function resolveDebugBackendStartupFailure(isAllowed: boolean): BackendStartupFailureInfo | undefined {
  const reason = process.env.KESTUI_DEBUG_BACKEND_STARTUP_FAILURE;
  if (!reason) return undefined;
  if (!isAllowed) {
    console.warn('[Orvel Rure] Ignoring KESTUI_DEBUG_BACKEND_STARTUP_FAILURE outside desktop dev/e2e mode.');
    return undefined;
  }
  // The result is the table's own entry, not a copy, so changing it would change later answers
  // too.
  const failure = DEBUG_FAILURES.find((candidate) => candidate.reason === reason);
  if (!failure) console.warn(`[Orvel Rure] Ignoring unknown KESTUI_DEBUG_BACKEND_STARTUP_FAILURE value: ${reason}`);
  return failure;
}
