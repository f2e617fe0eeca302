import { fileURLToPath } from 'node:url';
import type { ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { MEDIA_STUDIO_SERVER_NAME } from '../../../../common/builtin-mcp.ts';
import type { OwnTool } from '../../../../common/records/confirmation.ts';
import type { McpServerRef } from '../../../../common/records/mcp.ts';
import { isCallOf } from '../dialects/tool-names.ts';
import type { OwnTools } from '../doors.ts';

const RELAY = fileURLToPath(new URL('../../../base/tool-server/relay.ts', import.meta.url));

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
  if (all.some(({ server, names }) => isCallOf(server.name, names, call))) return 'unasked';
  const asking = all.flatMap(({ server, askingNames = [] }) => askingNames.map((name) => ({ server, name })));
  return asking.find(({ server, name }) => isCallOf(server.name, [name], call))?.name;
}
