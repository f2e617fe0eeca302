import type { McpServer, McpServerPayload } from '../../../common/records/mcp.ts';

/** A server that is about to be saved. */
export type McpServerDraft = Omit<McpServer, 'id' | 'created_at' | 'updated_at' | 'builtin'> & { builtin?: boolean };

/** Changes a view's working copy of the list, and nothing in the backend. */
export type SetMcpServers = (change: (servers: McpServer[]) => McpServer[]) => void;

export function toMcpServerPayload(server: McpServerDraft): McpServerPayload {
  const { name, description, transport } = server;
  return {
    name,
    description,
    transport: transport.type === 'streamable_http' ? { ...transport, type: 'http' } : transport,
    original_json: server.original_json || '{}',
    builtin: server.builtin === true,
  };
}

/** Nothing for a server that is started as a command. */
export function getServerUrl({ transport }: Pick<McpServer, 'transport'>): string | undefined {
  return transport.type === 'stdio' ? undefined : transport.url;
}

/** The text that a user would paste to add this one server. */
export function toConfigurationText(name: string, configuration: object): string {
  return JSON.stringify({ mcpServers: { [name]: configuration } }, null, 2);
}
