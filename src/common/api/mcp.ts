/*
 * Builds the calls by which a caller lists, stores, tests and signs in to MCP servers over the
 * backend's HTTP routes. Calls on one stored server get their route from `byId`, some with a
 * suffix added, while the OAuth calls about one server name it by its URL and need no stored id.
 */
import { httpDelete, httpGet, httpPost, httpPut, noBody } from '../backend-client/descriptors.ts';
import { path } from '../backend-client/path.ts';
import type { AgentMcpConfig, McpConnectionTest, McpServer, McpServerPayload, McpServerRef } from '../records/mcp.ts';
import type { ById } from './params.ts';

type OfAddress = { server_url: string };

const byId = ({ id }: ById) => path`/api/mcp/servers/${id}`;
/**
 * One descriptor that `mcpService` offers under two names, so both make the same request.
 */
const importServers = httpPost<McpServer[], { servers: McpServerPayload[] }>('/api/mcp/servers/import');

/**
 * `updateServer` takes the id for the path only and sends `data` alone as the body. `toggleServer`
 * sends no wanted state, so read the new one from the server it answers.
 */
export const mcpService = {
  listServers: httpGet<McpServer[]>('/api/mcp/servers'),
  createServer: httpPost<McpServer, McpServerPayload>('/api/mcp/servers'),
  importServers,
  batchImportServers: importServers,
  updateServer: httpPut<McpServer, ById & { data: Partial<McpServerPayload> }>(byId, ({ data }) => data),
  /** The server's `original_json` without masks. A browser is refused. */
  revealConfiguration: httpGet<string, ById>((params) => `${byId(params)}/configuration`),
  deleteServer: httpDelete<void, ById>(byId),
  toggleServer: httpPost<McpServer, ById>((params) => `${byId(params)}/toggle`, noBody),
  getAgentMcpConfigs: httpGet<AgentMcpConfig[]>('/api/mcp/agent-configs'),
  testMcpConnection: httpPost<McpConnectionTest, McpServerRef & { runtime_scope_id?: string }>(
    '/api/mcp/test-connection',
  ),
  checkOAuthStatus: httpPost<{ authenticated: boolean }, OfAddress>('/api/mcp/oauth/check-status'),
  loginMcpOAuth: httpPost<{ success: boolean; error?: string }, OfAddress>('/api/mcp/oauth/login'),
  logoutMcpOAuth: httpPost<void, OfAddress>('/api/mcp/oauth/logout'),
  getAuthenticatedServers: httpGet<string[]>('/api/mcp/oauth/authenticated'),
};
