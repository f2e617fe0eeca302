import { z } from 'zod';
import { type Route, route } from '../../base/http/route.ts';
import { mcpServerRefSchema, serverDraftSchema } from './schemas.ts';
import type { McpServers } from './service.ts';

const importBody = z.object({ servers: z.array(serverDraftSchema) });

export function mcpRoutes(mcp: McpServers): Route[] {
  return [
    route('GET', '/api/mcp/servers', {}, ({ caller }) => (caller === 'host' ? mcp.listInClear() : mcp.list())),
    route('POST', '/api/mcp/servers', { body: serverDraftSchema }, ({ body }) => mcp.create(body)),
    route('POST', '/api/mcp/servers/import', { body: importBody }, ({ body }) => mcp.importAll(body.servers)),
    route('PUT', '/api/mcp/servers/:id', { body: serverDraftSchema.partial() }, ({ params, body }) =>
      mcp.update(params.id, body),
    ),
    route('DELETE', '/api/mcp/servers/:id', {}, ({ params }) => mcp.remove(params.id)),
    route('POST', '/api/mcp/servers/:id/toggle', {}, ({ params }) => mcp.toggle(params.id)),
    route('POST', '/api/mcp/test-connection', { body: mcpServerRefSchema }, ({ body, signal }) =>
      mcp.test(body, signal),
    ),
  ];
}
