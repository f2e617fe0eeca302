import { fileURLToPath } from 'node:url';
import type { ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { MEDIA_STUDIO_SERVER_NAME } from '../../../../common/builtin-mcp.ts';
import type { OwnTool } from '../../../../common/records/confirmation.ts';
import type { McpServerRef } from '../../../../common/records/mcp.ts';
import { isRecord } from '../../../../common/values.ts';
import type { OwnTools } from '../doors.ts';

const RELAY = fileURLToPath(new URL('../../../base/tool-server/relay.ts', import.meta.url));
const CODEX_APPROVAL_TITLE = 'Approve MCP tool call';

type NamedTools = Pick<OwnTools, 'names' | 'askingNames'> & { server: Pick<McpServerRef, 'name'> };

/** The host keeps the studio among the user's servers. Only an order costs money. */
const MEDIA_TOOLS: NamedTools = {
  server: { name: MEDIA_STUDIO_SERVER_NAME },
  names: ['list_media_models', 'get_media_task'],
  askingNames: ['generate_media'],
};

/** Every agent of the protocol takes servers on standard input and output. */
export function throughRelay(server: McpServerRef): McpServerRef {
  const { transport } = server;
  if (transport.type === 'stdio') return server;
  const env = { TOOL_SERVER_URL: transport.url, TOOL_SERVER_HEADERS: JSON.stringify(transport.headers ?? {}) };
  return { ...server, transport: { type: 'stdio', command: process.execPath, args: [RELAY], env } };
}

/** Whether the call is to a tool of ours that need not ask, or which one it is that does. */
export function findOwnTool(ownTools: readonly OwnTools[], call: ToolCallUpdate): 'unasked' | OwnTool | undefined {
  const all: NamedTools[] = [MEDIA_TOOLS, ...ownTools];
  if (all.some((tools) => isCallOf(tools, call))) return 'unasked';
  const asking = all.flatMap(({ server, askingNames = [] }) => askingNames.map((name) => ({ server, name })));
  return asking.find(({ server, name }) => isCallOf({ server, names: [name] }, call))?.name;
}

/**
 * The protocol does not say which server a call goes to, so its title has to, in one of the ways in which agents write
 * it. A command's title is chosen by the model: whatever may be a command is never taken for one of our tools.
 */
function isCallOf({ server, names }: NamedTools, call: ToolCallUpdate): boolean {
  const { toolCallId, title, kind, rawInput, _meta } = call;
  const input = isRecord(rawInput) ? rawInput : {};
  const isToolCall = !kind || kind === 'other' || (kind === 'execute' && input.server === server.name);
  if (!isToolCall || 'command' in input) return false;
  // Where the agent names the tool, that counts: the model may have a say in the title.
  const named = _meta?.toolName ?? (isRecord(_meta?.claudeCode) ? _meta.claudeCode.toolName : undefined);
  const written = typeof named === 'string' ? named : (title?.replace(/^Tool: /, '') ?? '');
  return names.some(
    (tool) =>
      [
        `${tool} (${server.name})`,
        `${tool} (${server.name} MCP Server)`,
        `mcp__${server.name.replaceAll(' ', '_')}__${tool}`,
        `mcp.${server.name}.${tool}`,
        `${server.name}/${tool}`,
        `${server.name}_${tool}`,
      ].includes(written) ||
      // Codex, which gives both apart as well. A model that has a say in the title may not have one there.
      (written === `${server.name}: ${tool}` && input.server === server.name && input.tool === tool) ||
      (written === CODEX_APPROVAL_TITLE && isCodexApproval(input, server.name, tool)) ||
      // Gemini puts the arguments into the title, and the server's name only into the call's id.
      (written.startsWith(`${tool}(`) && toolCallId.startsWith(`mcp_${server.name}_${tool}__`)),
  );
}

/** Codex asks under one title for all tools, and names the tool only in its question. */
function isCodexApproval({ server_name, request }: Record<string, unknown>, server: string, tool: string): boolean {
  const question = `Allow the ${server} MCP server to run tool "${tool}"?`;
  return server_name === server && isRecord(request) && request.message === question;
}
