/*
 * Picks between a passing toast and a lasting error row for a failed send; the archived check
 * comes first, so it holds for both chat types.
 */
import type { TFunction } from 'i18next';
import type { TipsMessageContent } from '../../../../common/records/tip.ts';
import { hasErrorCode } from '../../../../common/values.ts';
import { getAgentErrorMessage } from '../../../state/conversations/agent-error.ts';
import { buildSendErrorDetail } from './error-detail.ts';

const SIGN_IN_FAILURE = /\[ACP-AUTH-|authentication failed|认证失败/;
const ARCHIVED_TOAST_SECONDS = 6;

export type FailureNotice =
  { kind: 'toast'; text: string; duration?: number } | { kind: 'row'; tip: TipsMessageContent };

/** How the person learns that a message was not sent. */
export function describeSendFailure(
  error: unknown,
  { type, backend }: { type: 'acp' | 'kestrix'; backend: string },
  t: TFunction,
): FailureNotice {
  const text = getAgentErrorMessage(error, t);
  if (hasErrorCode(error, 'CONVERSATION_ARCHIVED')) return { kind: 'toast', text, duration: ARCHIVED_TOAST_SECONDS };
  if (type === 'kestrix') return { kind: 'toast', text };
  // Tests the worded text, not the error itself, so new wording in `getAgentErrorMessage` can move
  // a sign-in failure to the last return, where it gets a full error detail instead of the sign-in
  // text.
  if (SIGN_IN_FAILURE.test(text)) {
    return { kind: 'row', tip: { type: 'error', content: t('acp.auth.failed', { backend, error: text }) } };
  }
  return { kind: 'row', tip: { type: 'error', content: text, error: buildSendErrorDetail(error, text) } };
}
