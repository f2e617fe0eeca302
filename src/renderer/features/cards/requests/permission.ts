/*
 * Words the request of an ACP agent in the same shape as other tool requests.
 * `describeToolPermission` does the shared part and is given no options; the agent's own options
 * are then worded here and put in. Known titles are replaced by a translated summary, others are
 * passed on as they came.
 */
import type { TFunction } from 'i18next';
import {
  describeToolPermission,
  numberedLabel,
  ONE_TIME_PREFIX,
  type PermissionRequest,
  stockOptionKey,
} from '../../../../common/permission-request.ts';
import type { AcpPermissionContent, AcpPermissionOption } from '../../../../common/records/confirmation.ts';

const SUMMARIES = new Map<string | undefined, { name: string; action: string }>([
  ['CommandExecution', { name: 'command', action: 'execute' }],
  ['FileChange', { name: 'edit', action: 'edit' }],
]);

export function describeAcpPermission(content: AcpPermissionContent, t: TFunction): PermissionRequest {
  // What is left in `scope`, such as the command or the directory, goes to the shared description
  // untouched.
  const { tool_call, options, ...scope } = content;
  const summary = SUMMARIES.get(tool_call.title);
  const title = summary ? t(`messages.permissionSummary.${summary.name}Title`) : tool_call.title;
  const action = summary?.action ?? tool_call.kind;
  const request = describeToolPermission({ ...scope, call_id: '', title, action, options: [] }, t);
  // For such a call the `allow_always` options are filtered out below. If that removes the first
  // of two options, the other keeps the value "option_1" when it has no id, but a numbered label
  // would count it as the first.
  const isOneTime = tool_call.tool_call_id?.startsWith(ONE_TIME_PREFIX);
  return {
    ...request,
    description: summary && !request.reason ? t(`messages.permissionSummary.${summary.name}Body`) : request.description,
    options: (Array.isArray(options) ? options : [])
      // An option without an id is named by its place in the request, whatever is left out before it.
      .map((option, place) => ({ ...option, value: option.option_id || `option_${place}` }))
      .filter(({ kind }) => !(isOneTime && kind === 'allow_always'))
      .map((option, index) => ({ value: option.value, label: acpOptionLabel(option, t) || numberedLabel(index, t) })),
  };
}

/**
 * The agent's own name is used when no stock wording fits or its translation is missing. An empty
 * result makes the caller fall back to a numbered label.
 */
function acpOptionLabel({ name, kind }: AcpPermissionOption, t: TFunction): string {
  const key = stockOptionKey(name, kind);
  return key ? t(key, { defaultValue: name }) : name;
}
