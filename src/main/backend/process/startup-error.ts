/*
 * Carries a failed backend start from the place where it broke to the code that explains it. The
 * supervisor's failure keeps a flat record of details, which the classifier in startup-failure.ts
 * reads field by field, while a cancelled start has its own class so that callers can pass over it
 * in silence.
 */
import { isRecord, withoutAbsent } from '../../../common/values.ts';

export type StartupStage =
  'resolve_binary' | 'spawn' | 'spawn_error' | 'early_exit' | 'listen_timeout' | 'health_timeout';

/** Flat, so that it can be attached to an error report as it is. */
export interface StartupDetails extends Record<string, unknown> {
  stage: StartupStage;
}

export const PEER_ALREADY_RUNNING_BOUNDARY_CODE = 'BOOTSTRAP_PEER_ALREADY_RUNNING';

export class BackendStartupError extends Error {
  override readonly name = 'BackendStartupError';
  readonly details: StartupDetails;

  constructor(message: string, details: StartupDetails, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    // A causeMessage among the given details wins over the one read from the cause, because it is
    // spread later.
    this.details = { ...withoutAbsent({ causeMessage: messageOf(cause), ...details }), stage: details.stage };
  }
}

export class BackendStartupCancelledError extends Error {
  override readonly name = 'BackendStartupCancelledError';

  constructor(message = 'kestcore startup cancelled') {
    super(message);
  }
}

export function isPeerAlreadyRunningError(error: unknown): boolean {
  return (
    error instanceof BackendStartupError && error.details.backendBoundaryCode === PEER_ALREADY_RUNNING_BOUNDARY_CODE
  );
}

export function messageOf(error: unknown): string | undefined {
  if (error instanceof Error) return error.message;
  return typeof error === 'string' ? error : undefined;
}

/**
 * A numeric code comes back as text, so 13 gives '13'.
 */
export function codeOf(error: unknown): string | undefined {
  const code = isRecord(error) ? error.code : undefined;
  return typeof code === 'string' || typeof code === 'number' ? String(code) : undefined;
}
