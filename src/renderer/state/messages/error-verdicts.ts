/*
 * Sorts known domain codes into passing errors, worth another try, and lasting ones, and holds
 * ready-made verdicts for broader cases.
 */
import type { TipErrorInfo } from '../../../common/records/tip.ts';

/** Whose fault an error is, and whether trying again can help. */
export type Verdict = Omit<TipErrorInfo, 'message'>;

const PASSING_DOMAIN_CODES = [
  'MCP_HTTP_RESPONSE_READ_FAILED',
  'MCP_TOOL_REMOTE_ERROR',
  'MCP_TOOL_RESPONSE_UNEXPECTED',
  'MCP_TCP_READ_FAILED',
  'TEAM_SERVICE_UNAVAILABLE',
];
const LASTING_DOMAIN_CODES = [
  'TEAM_ASSISTANT_ID_REQUIRED',
  'TEAM_ASSISTANT_NOT_FOUND',
  'TEAM_ASSISTANT_FIELD_UNSUPPORTED',
];

const PASSING = { retryable: true, feedback_recommended: true };
export const LASTING = { retryable: false, feedback_recommended: false };
export const INTERNAL: Verdict = { code: 'KESTUI_INTERNAL_ERROR', ownership: 'kestui', ...PASSING };
export const UPSTREAM: Verdict = { code: 'UNKNOWN_UPSTREAM_ERROR', ownership: 'unknown_upstream', ...PASSING };

/**
 * Gives undefined for a code in neither list, so that the caller can go on to another rule.
 * `TEAM_SERVICE_UNAVAILABLE` comes back as retryable with its code unchanged.
 */
export function judgeDomainCode(code = ''): Verdict | undefined {
  if (PASSING_DOMAIN_CODES.includes(code)) return { code, ownership: 'kestui', ...PASSING };
  if (LASTING_DOMAIN_CODES.includes(code)) return { code, ownership: 'kestui', ...LASTING };
  return undefined;
}
