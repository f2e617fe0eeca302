/*
 * Loads the server catalogue and the servers of extensions for one view, and hands out both lists
 * with the loading state. The two loads run independently, so a failure of one does not hold back
 * the other. Only a failed catalogue load is reported to the view, which can then call `load`
 * again.
 */
import { useCallback, useEffect, useState } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { McpServer } from '../../../common/records/mcp.ts';
import { loadMcpServerCatalog } from './catalog.ts';

/** A view's own copy of the servers: loaded once, and then changed only by that view. */
export function useMcpServers() {
  const [mcpServers, setMcpServers] = useState<McpServer[]>([]);
  const [extensionMcpServers, setExtensionServers] = useState<McpServer[]>([]);
  // True from the start, so the first render does not pass for an empty list.
  const [isMcpServersLoading, setLoading] = useState(true);
  const [failure, setFailure] = useState<unknown>();

  // The empty dependency list keeps this function the same across renders; otherwise the effect
  // below would load again after each one.
  const load = useCallback(async () => {
    setLoading(true);
    setFailure(undefined);
    try {
      setMcpServers((await loadMcpServerCatalog()).allServers);
    } catch (error) {
      console.error('[useMcpServers] Failed to load MCP catalog:', error);
      // The list keeps what it held before the failed load.
      setFailure(error);
    }
    setLoading(false);
  }, []);

  useEffect(() => {
    void load();
    loadExtensionServers()
      .then(setExtensionServers)
      .catch((error: unknown) => console.error('[useMcpServers] Failed to load extension MCP servers:', error));
  }, [load]);

  return { mcpServers, extensionMcpServers, isMcpServersLoading, failure, load, setMcpServers };
}

async function loadExtensionServers(): Promise<McpServer[]> {
  const now = Date.now();
  return ((await ipcBridge.extensions.getMcpServers.invoke()) ?? []).map((server) => ({
    id: String(server.id ?? ''),
    name: String(server.name ?? ''),
    description: server.description,
    enabled: server.enabled !== false,
    transport: server.transport,
    created_at: server.created_at ?? now,
    updated_at: server.updated_at ?? now,
    original_json: server.original_json ?? '{}',
    builtin: false,
  }));
}
