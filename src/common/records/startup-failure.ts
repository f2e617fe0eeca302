export type BackendStartupFailureReason =
  | 'backend_package_architecture_mismatch'
  | 'backend_incomplete_installation'
  | 'backend_startup_directory_unavailable'
  | 'backend_incompatible_runtime'
  | 'backend_local_data_repair_failed'
  | 'backend_transient_concurrent_startup'
  | 'backend_database_newer_than_app'
  | 'backend_recoverable_database_corruption'
  | 'backend_data_migration_failed'
  | 'backend_startup_pending_slow'
  | 'backend_startup_exited'
  | 'backend_startup_port_report_timeout'
  | 'backend_startup_failed';

/** Why the backend is not there, in terms that a person can act on. The window picks its screen by `reason`. */
export interface BackendStartupFailureInfo {
  reason: BackendStartupFailureReason;
  /** Added by the host when it stores the record. */
  appVersion?: string;
  /** The backend's own error code and stage. */
  backendBoundaryCode?: string;
  backendBoundaryStage?: string;

  packageArch?: string;
  deviceArch?: string;
  expectedDownloadArch?: string;
  isRosettaTranslated?: boolean;

  incompleteInstallationKind?: 'missing_directory_resources' | 'missing_backend_binary';
  /** Relative to the resources folder. */
  missingResources?: string[];
  missingBackendBinary?: boolean;
  missingBundledKestcoreDir?: boolean;
  missingRuntimeDir?: boolean;
  /** These three are absent when it cannot be told. */
  missingHubDir?: boolean;
  missingPetStatesDir?: boolean;
  missingPwaDir?: boolean;

  startupDirectoryIssueKind?: 'permission_denied' | 'missing_or_unavailable_directory' | 'disk_full';
  runtime?: 'glibc';
  /** Versions as major.minor, ascending. */
  requiredVersions?: string[];
  localDataIssueKind?: 'agent_metadata_invalid_utf8';
}
