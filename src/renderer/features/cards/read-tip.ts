import type { TFunction } from 'i18next';
import {
  ERROR_OWNERSHIPS,
  type ErrorOwnership,
  type TipErrorInfo,
  type TipsMessageContent,
} from '../../../common/records/tip.ts';
import { parseJson } from '../../../common/values.ts';
import { oneOf } from '../../base/values/fields.ts';
import { findManagedError } from '../../state/messages/managed-errors.ts';
import { joinLines } from './parts/format.ts';

const KINDS_CURED_BY_CREDITS = ['credits', 'legacy', 'budgetInsufficient'];
const NOISE_START = 'Under-development features enabled: default_mode_request_user_input.';

export interface AgentErrorTip {
  form: 'agent-error';
  title: string;
  body: string;
  ownership?: ErrorOwnership;
  retryable?: boolean;
  suggestion?: string;
  technical: string;
}

export interface ManagedErrorTip {
  form: 'managed-error';
  title: string;
  body: string;
  code: string;
  offersCredits: boolean;
}

export type ShownTip = AgentErrorTip | ManagedErrorTip | { form: 'info' | 'json' | 'plain'; body: string };

/** Nothing for a tip that is never shown. */
export function readTip(tip: TipsMessageContent, t: TFunction): ShownTip | undefined {
  const { type, content = '', code, params, error } = tip;
  if (type === 'warning' && isKnownNoise(content)) return undefined;
  const failure = type === 'error' && (readManagedError(tip, t) ?? (error && readAgentError(error, content, t)));
  if (failure) return failure;
  const body = (code && lookUp(`conversation.agentTip.codes.${code}.body`, params, t)) || content;
  return { form: type === 'info' ? 'info' : parseJson(body) === undefined ? 'plain' : 'json', body };
}

function isKnownNoise(content: string): boolean {
  return content.startsWith(NOISE_START) && content.replaceAll('\\', '/').includes('/managed-codex/accounts/');
}

function readManagedError({ content, error }: TipsMessageContent, t: TFunction): ManagedErrorTip | undefined {
  const found = findManagedError(joinLines(content, error?.detail, error?.message));
  if (!found) return undefined;
  const { code, kind } = found;
  const texts = `conversation.managedError.${kind}`;
  const offersCredits = KINDS_CURED_BY_CREDITS.includes(kind);
  return { form: 'managed-error', title: t(`${texts}.title`), body: t(`${texts}.body`), code, offersCredits };
}

function readAgentError(error: TipErrorInfo, content: string, t: TFunction): AgentErrorTip {
  const { code, message, detail, workspacePath, ownership, retryable, resolution } = error;
  const textOf = (name: string) =>
    code && lookUp(`conversation.agentError.codes.${code}.${name}`, { workspacePath }, t);
  const advice = resolution && lookUp(`conversation.agentError.resolution.${resolution.kind}`, {}, t);
  return {
    form: 'agent-error',
    title: textOf('title') || t('conversation.agentError.fallbackTitle'),
    body: (workspacePath && textOf('bodyWithPath')) || textOf('body') || message || content,
    ownership: ownership && (oneOf(ERROR_OWNERSHIPS, ownership) ?? 'unknown_upstream'),
    retryable,
    suggestion: advice && t('conversation.agentError.resolutionPrefix') + advice,
    technical: joinLines(code && `${t('conversation.agentError.errorCode')}: ${code}`, detail || message),
  };
}

/** Empty for an unknown key. An agent's own words are never the default text, where braces would be placeholders. */
function lookUp(key: string, replace: Record<string, unknown> | undefined, t: TFunction): string {
  return t(key, { replace, defaultValue: '' });
}
