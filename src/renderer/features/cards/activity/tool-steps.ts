import type { ChatMessage } from '../../../../common/records/message.ts';
import type {
  AcpToolCallItem,
  ToolCallContent,
  ToolConfirmationDetails,
  ToolGroupItem,
  ToolResultDisplay,
} from '../../../../common/records/tool-call.ts';
import { isRecord } from '../../../../common/values.ts';
import { asText, firstText, oneOf } from '../../../base/values/fields.ts';
import { truncateWithEllipsis } from '../../../base/values/text.ts';
import { getToolCallImagePath } from '../../../state/messages/tool-result.ts';
import { formatValue, joinLines } from '../parts/format.ts';

const STEP_STATUSES = ['completed', 'error', 'running', 'canceled', 'pending'] as const;
const MAX_DESCRIPTION_LENGTH = 100;

export type StepStatus = (typeof STEP_STATUSES)[number];

const GROUP_STATUSES: Partial<Record<string, StepStatus>> = {
  Success: 'completed',
  Error: 'error',
  Canceled: 'canceled',
  Pending: 'pending',
};
const ACP_STATUSES: Partial<Record<string, StepStatus>> = {
  completed: 'completed',
  failed: 'error',
  in_progress: 'running',
};

/** One tool call, whichever kind of row reported it. */
export interface ToolStepItem {
  key: string;
  name: string;
  status: StepStatus;
  description?: string;
  input?: string;
  output?: string;
  /** The beginning of the output was not kept. */
  isOutputCut?: boolean;
  /** Changes to files that were not made. */
  diffs?: Extract<AcpToolCallItem, { type: 'diff' }>[];
  /** The stored row that holds all of a step which was shortened for a compact page. */
  fullRow?: { conversation_id: string; message_id: string };
  imagePath?: string;
}

/** Rows never change in place, and a group of hundreds is drawn again whenever one of them is replaced. */
const stepsByRow = new WeakMap<ChatMessage, ToolStepItem[]>();

export function toToolStepItems(row: ChatMessage): ToolStepItem[] {
  const steps = stepsByRow.get(row) ?? readSteps(row);
  stepsByRow.set(row, steps);
  return steps;
}

function readSteps(row: ChatMessage): ToolStepItem[] {
  switch (row.type) {
    case 'tool_group':
      return Array.isArray(row.content) ? row.content.map(readGroupItem) : [];
    case 'acp_tool_call':
      return row.content?.update ? [readAcpCall(row)] : [];
    case 'tool_call':
      return row.content?.call_id ? [readToolCall(row.content)] : [];
    default:
      return [];
  }
}

function readToolCall({ call_id, name = '', status, input, args, output, description }: ToolCallContent): ToolStepItem {
  return {
    key: call_id,
    name,
    status: oneOf(STEP_STATUSES, status) ?? 'pending',
    description,
    input: formatValue(input) ?? formatFields(args),
    output: formatValue(output),
  };
}

function readGroupItem(item: ToolGroupItem): ToolStepItem {
  const { call_id, name, confirmationDetails: details } = item;
  const description = asText(item.description);
  const { title: _title, type: _type, ...fields } = details ?? {};
  const { result_display: result } = item;
  return {
    key: call_id,
    name,
    status: GROUP_STATUSES[item.status] ?? 'running',
    description:
      (details && describeConfirmation(details)) ??
      (description && truncateWithEllipsis(description, MAX_DESCRIPTION_LENGTH)),
    input: details ? formatFields(fields) : (formatArguments(item.input) ?? description),
    output: readResult(result),
    imagePath: isRecord(result) && 'img_url' in result ? result.img_url : undefined,
  };
}

/** A script reads better as it is than as JSON. */
function formatArguments(input: unknown): string | undefined {
  return (isRecord(input) && Object.keys(input).length === 1 && asText(input.command)) || formatValue(input);
}

function describeConfirmation(details: ToolConfirmationDetails): string | undefined {
  switch (details.type) {
    case 'edit':
      return details.file_name;
    case 'exec':
      return details.command;
    case 'info':
      return details.urls?.join(';') || details.title;
    case 'mcp':
      return `${details.server_name}:${details.tool_name}`;
  }
}

function readResult(result: ToolResultDisplay | undefined): string | undefined {
  if (!result || typeof result === 'string') return result;
  return 'file_diff' in result ? result.file_diff : result.text || result.relative_path || result.img_url;
}

function readAcpCall({
  id,
  conversation_id,
  content: { update, _compact },
}: ChatMessage<'acp_tool_call'>): ToolStepItem {
  const input = update.rawInput ?? update.raw_input;
  const items = Array.isArray(update.content) ? update.content : [];
  const diffs = update.is_cancelled ? items.filter((item) => item.type === 'diff') : [];
  return {
    key: update.tool_call_id,
    name: update.title ?? '',
    status: update.is_cancelled ? 'canceled' : (ACP_STATUSES[update.status ?? ''] ?? 'pending'),
    description: firstText(input, isRecord(input) && (describeInput(update.kind, input) || input.command), update.kind),
    // It holds the whole new text, which the diff tells better.
    input: diffs.length > 0 ? undefined : formatValue(input),
    output: joinLines(...items.filter((item) => !diffs.some((diff) => diff === item)).map(readContentItem)),
    isOutputCut: items.some((item) => item.type === 'content' && item.content?.truncated),
    diffs,
    fullRow: _compact?.truncated ? { conversation_id, message_id: id } : undefined,
    imagePath: getToolCallImagePath(update),
  };
}

function readContentItem(item: AcpToolCallItem): string | undefined {
  if (item.type === 'content') return withoutFence(asText(item.content?.text));
  return item.type === 'diff' && item.path ? `[diff] ${item.path}` : undefined;
}

/** Some agents wrap a whole output into a code block. In a shortened one the last line is missing. */
function withoutFence(text: string | undefined): string | undefined {
  const [fence] = /^`{3,}/.exec(text ?? '') ?? [];
  if (!text || !fence) return text;
  const lines = text.trimEnd().split('\n');
  const end = lines.indexOf(fence, 1);
  return end < 0 || end === lines.length - 1 ? lines.slice(1, end < 0 ? undefined : end).join('\n') : text;
}

function describeInput(kind: string | undefined, input: Record<string, unknown>): string | undefined {
  const { file_path, path, file_name, command, glob, query, url } = input;
  const pattern = firstText(input.pattern);
  const within = (what: string | undefined, where: string | undefined) =>
    [what, where && `in ${where}`].filter(Boolean).join(' ');
  switch (kind) {
    case 'read':
    case 'edit':
      return firstText(file_path, path, file_name);
    case 'write':
      return firstText(file_path, path);
    case 'execute':
      return firstText(command);
    case 'search':
    case 'grep':
      return within(pattern && `"${pattern}"`, firstText(path, glob));
    case 'glob':
      return within(pattern, firstText(path));
    default:
      return firstText(file_path, command, path, pattern, query, url);
  }
}

function formatFields(fields: object | undefined): string | undefined {
  return fields && Object.keys(fields).length > 0 ? formatValue(fields) : undefined;
}
