import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import { REMOTE_FAILURE_ANSWER } from '../../../common/bridge/protocol.ts';
import { isRecord } from '../../../common/values.ts';
import { i18n } from '../language/i18n.ts';

/** The answers of whoever stands before the backend while that is away. The backend gives each failure a code. */
const AWAY_STATUSES = [502, 503, 504];

/** What `fetch` throws when nobody has answered, in the words of the browsers and of Node, or what a proxy says then. */
export function isConnectionFailure(value: unknown): boolean {
  if (isBackendHttpError(value)) return !value.code && AWAY_STATUSES.includes(value.status);
  if (value instanceof DOMException) return value.name === 'TimeoutError';
  return value instanceof TypeError && /failed to fetch|networkerror|load failed|fetch failed/i.test(value.message);
}

export function isTooLargeForProxy(value: unknown): boolean {
  return isBackendHttpError(value) && !value.code && value.status === 413;
}

/** The most readable text in any failure: a host answer's `msg`, the backend's own words, an error's message. */
export function getErrorMessage(value: unknown): string {
  // A paired browser learns no more of a call to the host that did not come through.
  const isLost = value instanceof Error && value.message === REMOTE_FAILURE_ANSWER.error;
  if (isLost || isConnectionFailure(value)) return i18n.t('login.errors.networkError');
  if (isTooLargeForProxy(value)) return i18n.t('common.tooLargeForProxy');
  if (isRecord(value)) {
    if (typeof value.msg === 'string') return value.msg;
    if (typeof value.backendMessage === 'string' && value.backendMessage.trim()) return value.backendMessage;
    if (typeof value.message === 'string') return value.message;
  }
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value) ?? '';
  } catch {
    // Circular values and big integers have no JSON text.
    return String(value);
  }
}
