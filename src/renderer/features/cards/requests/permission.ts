import type { TFunction } from 'i18next';
import {
  describeOwnTool,
  numberedLabel,
  ONE_TIME_PREFIX,
  OPERATIONS,
  type OperationKind,
  type PermissionRequest,
  stockOptionKey,
  wordDirectory,
} from '../../../../common/permission-request.ts';
import type { AcpPermissionContent, AcpPermissionOption } from '../../../../common/records/confirmation.ts';
import { asText, firstText } from '../../../base/values/fields.ts';
import { formatValue } from '../parts/format.ts';

const SUMMARIES = new Map<string | undefined, { name: string; operationKind: OperationKind }>([
  ['CommandExecution', { name: 'command', operationKind: 'execute' }],
  ['FileChange', { name: 'edit', operationKind: 'edit' }],
]);

export function describeAcpPermission(content: AcpPermissionContent, t: TFunction): PermissionRequest {
  const { own_tool, tool_call, options } = content;
  const { description: given, ...input } = tool_call.raw_input ?? {};
  const summary = SUMMARIES.get(tool_call.title);
  const title = summary
    ? t(`messages.permissionSummary.${summary.name}Title`)
    : (firstText(tool_call.title, given) ?? t('messages.permissionRequest'));
  const reason = content.description ?? asText(summary ? input.reason : given);
  const isOneTime = tool_call.tool_call_id?.startsWith(ONE_TIME_PREFIX);
  return {
    title,
    reason: reason === title ? undefined : reason,
    description: summary && reason === undefined ? t(`messages.permissionSummary.${summary.name}Body`) : undefined,
    directory: wordDirectory(content.directory ?? (summary && asText(input.cwd)), t),
    operationKind: summary?.operationKind ?? OPERATIONS.get(tool_call.kind) ?? 'tool',
    detail: describeInput(input, t),
    ...(own_tool && { ...describeOwnTool(own_tool, input, t), reason: undefined }),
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
  const key = stockOptionKey(name, kind);
  return key ? t(key, { defaultValue: name }) : name;
}
