import type { TFunction } from 'i18next';
import type {
  AcpPermissionContent,
  AcpPermissionOption,
  ConfirmationAnswer,
  PermissionContent,
} from '../../../../common/records/confirmation.ts';
import { asText, firstText } from '../../../base/values/fields.ts';
import { formatValue, joinLines } from '../parts/format.ts';

/** Requests of Codex are answered one by one: they offer no lasting choice. */
const ONE_TIME_PREFIX = 'codex:';
const STOCK_OPTION_NAME = /^(allow|reject)( once)?$|^always (allow|reject)$/i;
const QUOTE_LABEL_KEYS = new Map([
  ['allow', 'common.confirm'],
  ['reject', 'common.cancel'],
]);
const OPERATIONS = new Map<string | undefined, OperationKind>([
  ['exec', 'execute'],
  ['execute', 'execute'],
  ['edit', 'edit'],
  ['info', 'read'],
  ['read', 'read'],
  ['fetch', 'fetch'],
]);
const SUMMARIES = new Map<string | undefined, { name: string; operationKind: OperationKind }>([
  ['CommandExecution', { name: 'command', operationKind: 'execute' }],
  ['FileChange', { name: 'edit', operationKind: 'edit' }],
]);

type OperationKind = 'execute' | 'edit' | 'read' | 'fetch' | 'tool';

/** What both kinds of request are reduced to. */
export interface PermissionRequest {
  title: string;
  description?: string;
  operationKind: OperationKind;
  detail?: { label: string; text: string };
  options: { value: string; label: string }[];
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
  const title = content.title || description || t('messages.permissionRequest');
  return {
    title,
    description: description === title ? undefined : description,
    operationKind,
    detail: command_type ? { label: t('messages.command'), text: command_type } : undefined,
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

export function describeAcpPermission({ tool_call, options }: AcpPermissionContent, t: TFunction): PermissionRequest {
  const { description: given, ...input } = tool_call.raw_input ?? {};
  const summary = SUMMARIES.get(tool_call.title);
  const title = summary
    ? t(`messages.permissionSummary.${summary.name}Title`)
    : (firstText(tool_call.title, given) ?? t('messages.permissionRequest'));
  const description = summary
    ? joinLines(
        asText(input.reason) ?? t(`messages.permissionSummary.${summary.name}Body`),
        typeof input.cwd === 'string' && t('messages.permissionSummary.directory', { path: input.cwd }),
      )
    : asText(given);
  const isOneTime = tool_call.tool_call_id?.startsWith(ONE_TIME_PREFIX);
  return {
    title,
    description: description === title ? undefined : description,
    operationKind: summary?.operationKind ?? OPERATIONS.get(tool_call.kind) ?? 'tool',
    detail: describeInput(input, t),
    options: (Array.isArray(options) ? options : [])
      // An option without an id is named by its place in the request, whatever is left out before it.
      .map((option, place) => ({ ...option, value: option.option_id || `option_${place}` }))
      .filter(({ kind }) => !(isOneTime && kind === 'allow_always'))
      .map((option, index) => ({ value: option.value, label: acpOptionLabel(option, t) || numberedLabel(index, t) })),
  };
}

function describeInput(input: Record<string, unknown>, t: TFunction): PermissionRequest['detail'] {
  const command = firstText(input.command);
  if (command) return { label: t('messages.command'), text: command };
  const text = Object.keys(input).length > 0 && formatValue(input);
  return text ? { label: t('messages.requestDetails'), text } : undefined;
}

function acpOptionLabel({ name, kind }: AcpPermissionOption, t: TFunction): string {
  return STOCK_OPTION_NAME.test(name) ? t(`messages.permissionAction.${kind}`, { defaultValue: name }) : name;
}

/** A label is a key of the locale tables or plain text, and plain text such as "settings" may name a whole table. */
function translateLabel(label: string, replace: Record<string, string> | undefined, t: TFunction): string {
  const found: unknown = t(label, { defaultValue: label, replace, returnObjects: true });
  return asText(found) ?? label;
}

function numberedLabel(index: number, t: TFunction): string {
  return `${t('messages.option')} ${index + 1}`;
}
