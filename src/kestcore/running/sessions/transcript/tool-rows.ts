import type {
  ContentBlock,
  ImageContent,
  ToolCallContent,
  ToolCallStatus,
  ToolCallUpdate,
} from '@agentclientprotocol/sdk/unstable';
import { BUILTIN_BROWSER_MCP_NAME } from '../../../../common/browser-control.ts';
import { compareTexts } from '../../../../common/compare-texts.ts';
import type {
  AcpToolCallItem,
  AcpToolCallUpdate,
  FileChange,
  ToolGroupItem,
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
export function toAcpToolCall(callId: string, call: ToolCallUpdate, picturePath?: string): AcpToolCallUpdate {
  // With a picture, the raw output is the same bytes once more.
  const rawOutput = picturePath ? { image: { path: picturePath } } : toResult(call.rawOutput);
  return {
    tool_call_id: callId,
    status: call.status ?? undefined,
    title: call.title ?? undefined,
    kind: call.kind ?? undefined,
    content: call.content?.flatMap(toItems),
    locations: call.locations?.map(({ path, line }) => ({ path, line })),
    rawInput: call.rawInput ?? undefined,
    rawOutput,
  };
}

/** Adds to `update` what a window would miss: it reads a call's output from `content`, its picture from `rawOutput`. */
export function keepOutputVisible(update: AcpToolCallUpdate, stored: Record<string, unknown> = {}): void {
  const storedOutput = isRecord(stored.rawOutput) ? stored.rawOutput : undefined;
  const storedPath = isRecord(storedOutput?.image) && storedOutput.image.path;
  if (update.rawOutput && typeof storedPath === 'string') update.rawOutput.image ??= { path: storedPath };

  const output = update.rawOutput ?? storedOutput;
  const items = update.content ?? stored.content;
  const hasEnded = ['completed', 'failed'].includes(String(update.status ?? stored.status));
  if (!hasEnded || !output || output.image || (Array.isArray(items) && items.length > 0)) return;
  const [first, ...others] = Object.values(output);
  if (first === undefined) return;
  const text = typeof first === 'string' && others.length === 0 ? first : JSON.stringify(output, null, 2);
  update.content = [{ type: 'content', content: { type: 'text', text } }];
}

/** A call as windows draw it for kestrix. `call` holds what is known of it so far. */
export function toToolGroupItem(callId: string, call: ToolCallUpdate, picturePath?: string): ToolGroupItem {
  const meta = readToolCallMeta(call._meta);
  // By this, windows mark the tab in which the agent works.
  const prefix = meta?.mcpServer === BUILTIN_BROWSER_MCP_NAME ? `${BUILTIN_BROWSER_MCP_NAME}__` : '';
  const hasEnded = call.status === 'completed' || call.status === 'failed';
  const [fileChange] = call.status === 'completed' ? fileChangesIn(call) : [];
  const picture = picturePath ? { img_url: picturePath, text: textIn(call) } : undefined;
  return {
    call_id: callId,
    // Windows show a call among the turn's changed files only under this name.
    name: fileChange ? 'WriteFile' : prefix + (meta?.name ?? call.kind ?? ''),
    status: meta?.isCancelled ? 'Canceled' : GROUP_STATUS[call.status ?? 'pending'],
    description: call.title ?? undefined,
    // The input of an edit holds whole files, and its diff tells it better.
    input: call.kind === 'edit' ? undefined : call.rawInput,
    result_display: hasEnded ? (fileChange ?? picture ?? textIn(call)) : undefined,
  };
}

export function textIn({ content }: ToolCallUpdate): string | undefined {
  const texts = content?.flatMap((item) =>
    item.type === 'content' && item.content.type === 'text' ? item.content.text : [],
  );
  return texts?.join('\n') || undefined;
}

export function pictureIn({ content }: ToolCallUpdate): ImageContent | undefined {
  return content?.flatMap((item) => (item.type === 'content' && item.content.type === 'image' ? item.content : []))[0];
}

export function fileChangesIn({ content }: ToolCallUpdate): FileChange[] {
  return (content ?? []).flatMap((item) => {
    if (item.type !== 'diff') return [];
    const { path, oldText, newText } = item;
    return { file_name: path, file_diff: compareTexts(path, oldText ?? '', newText, { limitMs: DIFF_LIMIT_MS }) };
  });
}

function toItems(item: ToolCallContent): AcpToolCallItem[] {
  switch (item.type) {
    case 'diff':
      return [{ type: 'diff', path: item.path, old_text: item.oldText, new_text: item.newText }];
    case 'terminal':
      return [{ type: 'terminal', terminal_id: item.terminalId }];
    case 'content': {
      // A picture becomes a file.
      const text = item.content.type === 'image' ? '' : toText(item.content);
      const truncated = item.content._meta?.truncated === true || undefined;
      return text ? [{ type: 'content', content: { type: 'text', text, truncated } }] : [];
    }
    case 'session':
      return [];
  }
}

export function toText(content: ContentBlock): string {
  switch (content.type) {
    case 'text':
      return content.text;
    case 'resource_link':
      return `[${content.title ?? content.name}](${content.uri})`;
    case 'resource':
      return 'text' in content.resource ? content.resource.text : content.resource.uri;
    case 'image':
      return `![](${content.uri ?? `data:${content.mimeType};base64,${content.data}`})`;
    case 'audio':
      return '';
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
