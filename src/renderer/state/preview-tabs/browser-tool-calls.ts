import { BUILTIN_BROWSER_MCP_NAME } from '../../../common/browser-control.ts';
import { isRecord } from '../../../common/values.ts';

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

function findBrowserCalls(kind: string, content: unknown): Record<string, unknown>[] {
  return kind === 'tool_group' && Array.isArray(content) ? content.filter(isBrowserToolCall) : [];
}
