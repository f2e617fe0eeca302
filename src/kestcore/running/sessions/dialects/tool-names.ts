import type { ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { isRecord } from '../../../../common/values.ts';

const CODEX_APPROVAL_TITLE = 'Approve MCP tool call';

/**
 * The protocol does not say which server a call goes to, so its title has to, in one of the ways in which agents write
 * it. A command's title is chosen by the model: whatever may be a command is never taken for one of our tools.
 */
export function isCallOf(server: string, names: readonly string[], call: ToolCallUpdate): boolean {
  const { toolCallId, title, kind, rawInput, locations, _meta } = call;
  const input = isRecord(rawInput) ? rawInput : {};
  // Qwen calls each tool that only reads so. One of ours names no file.
  const isBareRead = kind === 'read' && Object.keys(input).length === 0 && !locations?.length;
  const isToolCall = !kind || kind === 'other' || isBareRead || (kind === 'execute' && input.server === server);
  if (!isToolCall || 'command' in input) return false;
  // Where the agent names the tool, that counts: the model may have a say in the title.
  const named = _meta?.toolName ?? (isRecord(_meta?.claudeCode) ? _meta.claudeCode.toolName : undefined);
  const written = typeof named === 'string' ? named : (title?.replace(/^Tool: /, '') ?? '');
  return names.some(
    (tool) =>
      [
        `${tool} (${server})`,
        `${tool} (${server} MCP Server)`,
        `mcp__${server.replaceAll(' ', '_')}__${tool}`,
        `mcp.${server}.${tool}`,
        `${server}/${tool}`,
        `${server}_${tool}`,
      ].includes(written) ||
      // Codex, which gives both apart as well. A model that has a say in the title may not have one there.
      (written === `${server}: ${tool}` && input.server === server && input.tool === tool) ||
      (written === CODEX_APPROVAL_TITLE && isCodexApproval(input, server, tool)) ||
      // Gemini puts the arguments into the title, and the server's name only into the call's id.
      (written.startsWith(`${tool}(`) && toolCallId.startsWith(`mcp_${server}_${tool}__`)),
  );
}

/** Codex asks under one title for all tools, and names the tool only in its question. */
function isCodexApproval({ server_name, request }: Record<string, unknown>, server: string, tool: string): boolean {
  const question = `Allow the ${server} MCP server to run tool "${tool}"?`;
  return server_name === server && isRecord(request) && request.message === question;
}
