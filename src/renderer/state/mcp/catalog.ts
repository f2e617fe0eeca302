import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { configService } from '../../../common/backend-client/config-service.ts';
import type { McpServer } from '../../../common/records/mcp.ts';
import { isRecord } from '../../../common/values.ts';

const NO_SERVERS: McpServer[] = [];

/** Empty until loaded, and when it cannot be loaded. */
export function useMcpServerCatalog(): McpServer[] {
  const onError = (error: unknown) => console.error('[GuidPage] Failed to load MCP catalog:', error);
  return useSWR('mcp.catalog', loadMcpServerCatalog, { onError }).data?.allServers ?? NO_SERVERS;
}

/** The backend's servers, then the built-in ones that only the client settings name. */
export async function loadMcpServerCatalog(): Promise<{ allServers: McpServer[] }> {
  const stored = await ipcBridge.mcpService.listServers.invoke();
  const configured = configService.get('mcp.config');
  const builtin = Array.isArray(configured) ? configured.filter(isBuiltinServer) : [];
  return {
    allServers: [
      ...stored,
      ...builtin.filter(({ id, name }) => !stored.some((one) => one.id === id || one.name === name)),
    ],
  };
}

function isBuiltinServer(value: unknown): value is McpServer {
  if (!isRecord(value) || value.builtin !== true) return false;
  return typeof value.id === 'string' && typeof value.name === 'string' && isRecord(value.transport);
}
