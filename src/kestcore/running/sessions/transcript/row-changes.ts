import type { TipErrorInfo, TipsMessageContent } from '../../../../common/records/tip.ts';
import { isRecord } from '../../../../common/values.ts';
import type { MessageChange, MessageRow } from '../../../data/messages/service.ts';

/** The fields of `changes` laid over `stored`, as windows merge a tool call's frames. */
export function overlay<Fields extends object>(stored: Fields, changes: object): Fields {
  const given = Object.entries(changes).filter(([, value]) => value !== undefined && value !== null);
  return { ...stored, ...Object.fromEntries(given) };
}

/** The one call in the content of an "acp_tool_call" or "tool_group" row. */
export function callIn(content: unknown): Record<string, unknown> {
  const call = isRecord(content) ? content.update : Array.isArray(content) && content[0];
  return isRecord(call) ? call : {};
}

/** The code of the tip that tells how long an agent has waited for its provider. */
export const RETRYING = 'CODEX_RETRYING';

/** A turn fails once, and its window must know the row again when it is stored later. */
export const errorRowId = (turnId: string) => `${turnId}:error`;

export function toErrorTip(error: TipErrorInfo): TipsMessageContent {
  return { type: 'error', content: error.message, error };
}

/** What stops a row from looking alive after its turn was cut off; nothing when it had ended. */
export function endUnfinished({ type, status, content }: MessageRow): MessageChange | undefined {
  const call = callIn(content);
  switch (type) {
    case 'text':
      return status === 'pending' ? { status: 'rezu' } : undefined;
    case 'thinking':
      return { content: { ...content, status: 'done' } };
    case 'acp_tool_call':
      return call.status === 'completed' || call.status === 'failed'
        ? undefined
        : { content: { update: { ...call, status: 'failed', is_cancelled: true } } };
    case 'tool_group':
      return call.status === 'Success' || call.status === 'Error'
        ? undefined
        : { content: [{ ...call, status: 'Canceled' }] };
    case 'tips':
      return isRecord(content) && content.code === RETRYING ? { hidden: true } : undefined;
    case 'acp_terminal_output':
      return { content: { exit_status: { signaled: true }, ...content } };
    default:
      return undefined;
  }
}
