import type { ToolCallContent, ToolCallStatus, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { createPatch } from 'diff/lib/patch/create.js';
import type {
  AcpToolCallItem,
  AcpToolCallUpdate,
  ToolGroupItem,
  ToolResultDisplay,
  ToolResultRecord,
} from '../../../../common/records/tool-call.ts';
import { isRecord } from '../../../../common/values.ts';
import { readToolCallMeta } from '../../../base/acp/kestrix-contract.ts';

const LARGEST_INLINE_IMAGE_LENGTH = 65_536;
// Comparing runs on the one thread that serves every conversation.
const DIFF_LIMIT_MS = 100;

const GROUP_STATUS: Record<ToolCallStatus, ToolGroupItem['status']> = {
  pending: 'Pending',
  in_progress: 'Executing',
  completed: 'Success',
  failed: 'Error',
};

/** The changed fields of a call, as windows draw it for an agent of the protocol. */
export function toAcpToolCall(callId: string, call: ToolCallUpdate): AcpToolCallUpdate {
  return {
    tool_call_id: callId,
    status: call.status ?? undefined,
    title: call.title ?? undefined,
    kind: call.kind ?? undefined,
    content: call.content?.flatMap(toItems),
    locations: call.locations?.map(({ path, line }) => ({ path, line })),
    rawInput: call.rawInput ?? undefined,
    rawOutput: toResult(call.rawOutput),
  };
}

/** A call as windows draw it for kestrix. `call` holds what is known of it so far. */
export function toToolGroupItem(callId: string, call: ToolCallUpdate): ToolGroupItem {
  const meta = readToolCallMeta(call._meta);
  const hasEnded = call.status === 'completed' || call.status === 'failed';
  const fileChange = call.status === 'completed' ? toFileChange(call) : undefined;
  return {
    call_id: callId,
    // Windows show a call among the turn's changed files only under this name.
    name: fileChange ? 'WriteFile' : (meta?.name ?? call.kind ?? ''),
    status: meta?.isCancelled ? 'Canceled' : GROUP_STATUS[call.status ?? 'pending'],
    description: call.title ?? undefined,
    result_display: hasEnded ? (fileChange ?? textIn(call)) : undefined,
  };
}

export function textIn({ content }: ToolCallUpdate): string | undefined {
  const texts = content?.flatMap((item) =>
    item.type === 'content' && item.content.type === 'text' ? item.content.text : [],
  );
  return texts?.join('\n') || undefined;
}

function toFileChange({ content }: ToolCallUpdate): ToolResultDisplay | undefined {
  const change = content?.find((item) => item.type === 'diff');
  if (!change) return undefined;
  const { path, oldText, newText } = change;
  const patch = createPatch(path, oldText ?? '', newText, undefined, undefined, { timeout: DIFF_LIMIT_MS });
  return patch === undefined ? undefined : { file_name: path, file_diff: patch };
}

function toItems(item: ToolCallContent): AcpToolCallItem[] {
  switch (item.type) {
    case 'diff':
      return [{ type: 'diff', path: item.path, old_text: item.oldText, new_text: item.newText }];
    case 'terminal':
      return [{ type: 'terminal', terminal_id: item.terminalId }];
    case 'content':
      return item.content.type === 'text'
        ? [{ type: 'content', content: { type: 'text', text: item.content.text } }]
        : [];
    case 'session':
      return [];
  }
}

function toResult(output: unknown): ToolResultRecord | undefined {
  if (output === undefined || output === null) return undefined;
  if (!isRecord(output)) return { result: typeof output === 'string' ? output : JSON.stringify(output) };
  const { result, ...rest } = output;
  if (typeof result !== 'string' || !isLargeImage(result)) return output;
  return {
    ...rest,
    result_omitted: true,
    result_omitted_reason: 'image_base64',
    result_bytes: result.length,
    ...(typeof rest.saved_path === 'string' && { image: { path: rest.saved_path } }),
  };
}

/** By the first bytes of PNG, JPEG, WebP and GIF in base64. */
function isLargeImage(text: string): boolean {
  return text.length > LARGEST_INLINE_IMAGE_LENGTH && /^(data:image\/|iVBORw0KGgo|\/9j\/|UklGR|R0lGOD)/.test(text);
}
