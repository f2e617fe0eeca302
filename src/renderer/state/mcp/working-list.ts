/*
 * Puts servers into a copy of a list, just ahead of its first builtin one, or at the end when it
 * holds none.
 */
import type { McpServer } from '../../../common/records/mcp.ts';

export function upsertBeforeBuiltins(servers: readonly McpServer[], server: McpServer): McpServer[] {
  const others = servers.filter(({ id, builtin }) => builtin || id !== server.id);
  const place = others.findIndex(({ builtin }) => builtin);
  return others.toSpliced(place < 0 ? others.length : place, 0, server);
}

export function withImportedServers(servers: readonly McpServer[], imported: readonly McpServer[]): McpServer[] {
  const isReplaced = (server: McpServer) => imported.some(({ id, name }) => id === server.id || name === server.name);
  const builtins = servers.filter(({ builtin }) => builtin);
  const remaining = servers.filter((server) => !server.builtin && !isReplaced(server));
  // One after another: custom imports a and b with a builtin X give a, b, X, so they keep their
  // order.
  return imported.reduce(upsertBeforeBuiltins, [...builtins, ...remaining]);
}
