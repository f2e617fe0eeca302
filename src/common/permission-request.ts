import type { TFunction } from 'i18next';
import type { ConfirmationAnswer, PermissionContent } from './records/confirmation.ts';
import { isRecord } from './values.ts';

/** Requests of Codex are answered one by one: they offer no lasting choice. */
export const ONE_TIME_PREFIX = 'codex:';
const STOCK_OPTION_NAME = /^(allow|reject)( once)?$|^always (allow|reject)$/i;
const QUOTE_LABEL_KEYS = new Map([
  ['allow', 'common.confirm'],
  ['reject', 'common.cancel'],
]);
export const OPERATIONS = new Map<string | undefined, OperationKind>([
  ['exec', 'execute'],
  ['execute', 'execute'],
  ['edit', 'edit'],
  ['info', 'read'],
  ['read', 'read'],
  ['fetch', 'fetch'],
]);

export type OperationKind = 'execute' | 'edit' | 'read' | 'fetch' | 'tool';

/** What both kinds of request are reduced to. */
export interface PermissionRequest {
  title: string;
  /** What the agent says about it, in Markdown. */
  reason?: string;
  /** Our own words. */
  description?: string;
  operationKind: OperationKind;
  detail?: { label: string; text: string };
  options: { value: string; label: string }[];
}

/** The locale key of an agent's option that is named as most agents name it; nothing for a name of its own. */
export function stockOptionKey(name: string, kind: string): string | undefined {
  return STOCK_OPTION_NAME.test(name) ? `messages.permissionAction.${kind}` : undefined;
}

export function isMediaQuote({ raw_input }: PermissionContent): boolean {
  return raw_input?.kind === 'orvel_media_quote';
}

export function describeToolPermission(content: PermissionContent, t: TFunction): PermissionRequest {
  const { call_id, description, command_type } = content;
  const operationKind = OPERATIONS.get(content.action) ?? 'tool';
  const offered = Array.isArray(content.options) ? content.options : [];
  if (isMediaQuote(content)) {
    const options = offered.flatMap(({ value }) => {
      const key = QUOTE_LABEL_KEYS.get(value);
      return key ? { value, label: t(key) } : [];
    });
    return { title: t('conversation.mediaQuote.title'), operationKind, options };
  }
  const isWholeInput = content.raw_input !== undefined && typeof content.raw_input.command !== 'string';
  const title = content.title || description || t('messages.permissionRequest');
  return {
    title,
    reason: description === title ? undefined : description,
    operationKind,
    detail: command_type
      ? { label: t(isWholeInput ? 'messages.requestDetails' : 'messages.command'), text: command_type }
      : undefined,
    options: offered
      .filter(({ value }) => !(call_id.startsWith(ONE_TIME_PREFIX) && value.includes('always')))
      .map(({ value, label, params }, index) => ({
        value,
        label: label ? translateLabel(label, params, t) : numberedLabel(index, t),
      })),
  };
}

export function toToolPermissionAnswer(content: PermissionContent, value: string) {
  const data: ConfirmationAnswer = isMediaQuote(content) ? value : { value };
  return { data, always_allow: value === 'proceed_always' };
}

export function isFormRequest(input: unknown): input is Record<string, unknown> {
  return isRecord(input) && (input.mode === 'form' || input.mode === 'openai/form');
}

/** A label is a key of the locale tables or plain text, and plain text such as "settings" may name a whole table. */
function translateLabel(label: string, replace: Record<string, string> | undefined, t: TFunction): string {
  const found: unknown = t(label, { defaultValue: label, replace, returnObjects: true });
  return typeof found === 'string' ? found : label;
}

export function numberedLabel(index: number, t: TFunction): string {
  return `${t('messages.option')} ${index + 1}`;
}
