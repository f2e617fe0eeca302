import { BUSY_REFUSALS } from '../../common/busy-refusals.ts';
import { errorMessage } from '../../common/values.ts';

/** Every failure that a caller can handle, with its HTTP status. */
const STATUS_BY_CODE = {
  BAD_REQUEST: 400,
  FILE_NOT_TEXT: 400,
  MCP_VALUE_MISSING: 400,
  STT_DISABLED: 400,
  STT_OPENAI_NOT_CONFIGURED: 400,
  STT_DEEPGRAM_NOT_CONFIGURED: 400,
  WORKSPACE_PATH_UNAVAILABLE: 400,
  WORKSPACE_PATH_RUNTIME_UNAVAILABLE: 400,
  TEAM_ASSISTANT_ID_REQUIRED: 400,
  TEAM_ASSISTANT_NOT_FOUND: 400,
  TEAM_ASSISTANT_FIELD_UNSUPPORTED: 400,
  TEAM_CONTEXT_RESET_LEADER_NOT_TARGETABLE: 400,
  TEAM_MEMBER_UNSUPPORTED: 400,
  SKILL_INVALID_FRONTMATTER: 400,
  SKILL_IMPORT_NO_SKILL_FOUND: 400,
  SKILL_IMPORT_INVALID_SOURCE: 400,
  SKILL_IMPORT_SYMLINK_ENTRY: 400,
  SKILL_IMPORT_FILE_TOO_LARGE: 400,
  SKILL_IMPORT_TOTAL_TOO_LARGE: 400,
  SKILL_IMPORT_INVALID_ZIP: 400,
  SKILL_IMPORT_INVALID_NAME: 400,
  SKILL_IMPORT_NAME_TAKEN: 400,
  SKILL_IMPORT_FAILED: 400,
  UNAUTHORIZED: 401,
  FORBIDDEN: 403,
  PATH_OUTSIDE_SANDBOX: 403,
  NOT_FOUND: 404,
  FILE_NOT_FOUND: 404,
  CONFLICT: 409,
  CONVERSATION_ARCHIVED: 409,
  TEAM_MEMBER_BUSY: 409,
  TEAM_MEMBER_DORMANT: 409,
  TEAM_MEMBER_REMOVING: 409,
  TEAM_MEMBER_RUNTIME_FAILED: 409,
  TEAM_MEMBER_RUNTIME_STARTING: 409,
  TEAM_SESSION_STOPPED: 409,
  config_update_in_progress: 409,
  project_explorer_duplicate: 409,
  project_explorer_overlap: 409,
  runtime_restarting: 409,
  PAYLOAD_TOO_LARGE: 413,
  TOO_MANY_REQUESTS: 429,
  INTERNAL_ERROR: 500,
  QUIREVO_NOT_FOUND: 500,
  QUIREVO_START_FAILED: 500,
  NOT_SUPPORTED: 501,
  BAD_GATEWAY: 502,
  STT_REQUEST_FAILED: 502,
  STT_UNAVAILABLE: 503,
  confirmation_timeout: 504,
  DISK_FULL: 507,
  DISK_NOT_WRITABLE: 507,
} as const;

export type ErrorCode = keyof typeof STATUS_BY_CODE;

export class ApiError extends Error {
  override readonly name = 'ApiError';
  readonly code: ErrorCode;
  readonly status: number;
  readonly details: unknown;

  constructor(code: ErrorCode, message: string, options: { details?: unknown; cause?: unknown } = {}) {
    super(message, { cause: options.cause });
    this.code = code;
    this.status = STATUS_BY_CODE[code];
    this.details = options.details;
  }
}

/** A conversation takes no message just now. Windows tell the reasons apart by the words, and we by `reason`. */
export class ConversationBusyError extends ApiError {
  readonly reason: keyof typeof BUSY_REFUSALS;

  constructor(reason: keyof typeof BUSY_REFUSALS) {
    super('CONFLICT', BUSY_REFUSALS[reason]);
    this.reason = reason;
  }
}

export function isTurnRunning(error: unknown): boolean {
  return error instanceof ConversationBusyError && error.reason === 'turnRunning';
}

export const DISK_MESSAGES = {
  DISK_FULL: 'The disk is full. Make room on it, then try again.',
  DISK_NOT_WRITABLE: 'The disk cannot be written to. It may be damaged. Check it, then try again.',
} satisfies Partial<Record<ErrorCode, string>>;

const FULL = /\b(ENOSPC|EDQUOT): |database or disk is full/;
/** A system that finds its disk damaged lets it only be read from then on. */
const NOT_WRITABLE = /\bEROFS: |\bEIO: .*, (write|fdatasync)|readonly database|disk I\/O error/;

/** By the words of the system and of SQLite, which are all that is left of an error that came from another process. */
export function findDiskFailure(error: unknown): keyof typeof DISK_MESSAGES | undefined {
  const message = errorMessage(error);
  if (FULL.test(message)) return 'DISK_FULL';
  return NOT_WRITABLE.test(message) ? 'DISK_NOT_WRITABLE' : undefined;
}
