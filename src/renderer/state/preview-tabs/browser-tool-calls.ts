import { BUILTIN_BROWSER_MCP_NAME } from '../../../common/browser-control.ts';
import type { ResponseStreamEvent } from '../../../common/records/stream.ts';
import { isRecord } from '../../../common/values.ts';
import { isTerminalStreamEvent } from '../conversations/stream-frames.ts';

const ACTIVE_STATUSES: readonly unknown[] = ['Executing', 'Pending', 'Confirming'];

export function isBrowserToolCall(call: unknown): boolean {
  if (!isRecord(call)) return false;
  const { name, confirmationDetails: details } = call;
  if (isRecord(details) && details.type === 'mcp' && details.server_name === BUILTIN_BROWSER_MCP_NAME) return true;
  return typeof name === 'string' && name.startsWith(`${BUILTIN_BROWSER_MCP_NAME}__`);
}

export function hasActiveBrowserToolCall(kind: string, content: unknown): boolean {
  return findBrowserCalls(kind, content).some(({ status }) => ACTIVE_STATUSES.includes(status));
}

export function areBrowserToolCallsDone(kind: string, content: unknown): boolean {
  return findBrowserCalls(kind, content).length > 0 && !hasActiveBrowserToolCall(kind, content);
}

/**
 * The calls under way after this frame, of agents that report each on its own. Only the first report has to name the
 * tool, and each agent writes it in its own way. The end of a turn ends what its agent has left open.
 */
export function followBrowserCalls(calls: readonly string[], frame: ResponseStreamEvent): readonly string[] {
  const turn = `${frame.conversation_id}:`;
  if (isTerminalStreamEvent(frame)) return calls.filter((call) => !call.startsWith(turn));
  if (frame.type !== 'acp_tool_call') return calls;
  const { tool_call_id, title = '', status, rawInput } = frame.data.update;
  const call = turn + tool_call_id;
  if (status === 'completed' || status === 'failed') return calls.filter((open) => open !== call);
  const isNamed = [title, tool_call_id].some((text) => text.includes(BUILTIN_BROWSER_MCP_NAME));
  const isCommand = isRecord(rawInput) && 'command' in rawInput;
  return isNamed && !isCommand && !calls.includes(call) ? [...calls, call] : calls;
}

function findBrowserCalls(kind: string, content: unknown): Record<string, unknown>[] {
  return kind === 'tool_group' && Array.isArray(content) ? content.filter(isBrowserToolCall) : [];
}
