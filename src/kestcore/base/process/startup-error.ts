import { errorMessage } from '../../../common/values.ts';

export type StartupCode =
  | 'CLI_INVALID_ARGUMENTS'
  | 'BOOTSTRAP_PEER_ALREADY_RUNNING'
  | 'BOOTSTRAP_DATA_INIT_FAILED'
  | 'BOOTSTRAP_SERVICE_INIT_FAILED'
  | 'BOOTSTRAP_SERVER_FAILED';

/** A failed start, with the code and stage by which the host chooses what to tell the user. */
export class StartupError extends Error {
  override readonly name = 'StartupError';
  readonly code: StartupCode;
  readonly stage: string;

  constructor(code: StartupCode, stage: string, cause: unknown) {
    super(errorMessage(cause), { cause });
    this.code = code;
    this.stage = stage;
  }
}

/** The line for which the host searches our error output. */
export function formatBoundaryLine(error: unknown): string {
  const { code, stage, message } =
    error instanceof StartupError ? error : new StartupError('BOOTSTRAP_SERVICE_INIT_FAILED', 'services.init', error);
  return `${code} stage=${stage}: ${message.replaceAll('\n', ' ')}`;
}
