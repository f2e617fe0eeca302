import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { httpGetClientSetting } from '../../../common/api/system.ts';
import { BUILTIN_IMAGE_GEN_NAME, isMediaStudioServer } from '../../../common/builtin-mcp.ts';
import { type McpServer, toMcpNameKey } from '../../../common/records/mcp.ts';
import { isRecord } from '../../../common/values.ts';

const NO_SERVERS: McpServer[] = [];

/** Empty until loaded, and when it cannot be loaded. */
export function useMcpServerCatalog() {
  const onError = (error: unknown) => console.error('[GuidPage] Failed to load MCP catalog:', error);
  const { data, isLoading } = useSWR('mcp.catalog', loadMcpServerCatalog, { onError });
  return { mcpServers: data?.allServers ?? NO_SERVERS, isLoading };
}

/** The backend's servers, then the built-in ones that only the client settings name. */
export async function loadMcpServerCatalog() {
  const [configured, stored] = await Promise.all([
    // Without the setting the backend's servers are still worth having.
    httpGetClientSetting('mcp.config')
      .invoke()
      .catch(() => []),
    ipcBridge.mcpService.listServers.invoke(),
  ]);
  const builtinServers = dedupeMcpServers(Array.isArray(configured) ? configured.filter(isBuiltinServer) : []);
  const userServers = dedupeMcpServers(stored);
  return { userServers, builtinServers, allServers: dedupeMcpServers([...userServers, ...builtinServers]) };
}

/** The first of each name, built-in ones apart. The media studio draws pictures too, so it takes that server's place. */
export function dedupeMcpServers(servers: readonly McpServer[]): McpServer[] {
  const keyOf = ({ builtin, name, id }: McpServer) => `${builtin ? 'builtin' : 'user'}:${toMcpNameKey(name) || id}`;
  const kept = [...Map.groupBy(servers, keyOf).values()].flatMap((namesakes) => namesakes.slice(0, 1));
  return kept.some(isMediaStudioServer) ? kept.filter(({ name }) => name !== BUILTIN_IMAGE_GEN_NAME) : kept;
}

export function isBuiltinImageServer({ builtin, id, name }: McpServer): boolean {
  return builtin && (id === 'builtin-image-gen' || name === BUILTIN_IMAGE_GEN_NAME);
}

function isBuiltinServer(value: unknown): value is McpServer {
  if (!isRecord(value) || value.builtin !== true) return false;
  return typeof value.id === 'string' && typeof value.name === 'string' && isRecord(value.transport);
}
