/*
 * Turns the loose fields of a stored error tip into the error info that a view can show. One
 * function handles workspace path errors, the other judges by code and source; both give undefined
 * when the tip does not fit, which leaves the choice of a fallback to the caller.
 */
import type { TipErrorInfo } from '../../../../common/records/tip.ts';
import { isRecord } from '../../../../common/values.ts';
import { asText, firstText, oneOf } from '../../../base/values/fields.ts';
import { INTERNAL, judgeDomainCode, LASTING, UPSTREAM, type Verdict } from '../../failures/verdict.ts';

type StoredTip = Record<string, unknown>;

const WORKSPACE_UNAVAILABLE = 'WORKSPACE_PATH_RUNTIME_UNAVAILABLE';
const WORKSPACE_CODES = [WORKSPACE_UNAVAILABLE, 'WORKSPACE_PATH_CONTAINS_WHITESPACE_RUNTIME_UNSUPPORTED'];

export function classifyWorkspacePathError(tip: StoredTip, message: string): TipErrorInfo | undefined {
  const workspacePath = firstText(fieldOf(tip.details, 'workspace_path'));
  if (!workspacePath || !oneOf(WORKSPACE_CODES, tip.code)) return undefined;
  const detail = asText(fieldOf(tip.error, 'detail')) ?? message;
  // Either workspace code is reported as the unavailable one, so views have a single case to
  // handle.
  return { message, code: WORKSPACE_UNAVAILABLE, ownership: 'kestui', detail, workspacePath, ...LASTING };
}

/** Whose fault an error is that was stored with a code only, and whether trying again can help. */
export function classifyTipErrorCode(tip: StoredTip, message: string): TipErrorInfo | undefined {
  const [code, source] = [asText(tip.code), asText(tip.source)];
  if (code === undefined && source === undefined) return undefined;
  const domainCode = firstText(fieldOf(tip.structuredContent, 'domainCode'), tip.domainCode, code);
  // The narrowest rule goes first: a known domain code, then the general code, and the source only
  // when neither has led to a verdict.
  const verdict = judgeDomainCode(domainCode) ?? judgeCode(code) ?? (source === 'send_failed' ? INTERNAL : undefined);
  return verdict && { message, detail: message, ...verdict };
}

function judgeCode(code = ''): Verdict | undefined {
  if (code === 'BAD_GATEWAY' || code === UPSTREAM.code) return UPSTREAM;
  if (code === 'INTERNAL_ERROR') return INTERNAL;
  // The prefix cases keep the code they were given, while the exact matches above take on the code
  // of their verdict.
  if (code.startsWith('KESTUI_')) return { code, ownership: 'kestui', retryable: true };
  if (code.startsWith('USER_AGENT_')) return { code, ownership: 'user_agent', retryable: true };
  if (code.startsWith('USER_LLM_PROVIDER_')) return { code, ownership: 'user_llm_provider', ...LASTING };
  return undefined;
}

function fieldOf(value: unknown, name: string): unknown {
  return isRecord(value) ? value[name] : undefined;
}
