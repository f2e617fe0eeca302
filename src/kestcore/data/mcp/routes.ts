import { z } from 'zod';
import { type Route, route } from '../../base/http/route.ts';
import type { McpSignIns } from './oauth/service.ts';
import { mcpServerRefSchema, pastedDraftSchema } from './schemas.ts';
import type { McpServers } from './service.ts';

const importBody = z.object({ servers: z.array(pastedDraftSchema) });
const addressBody = z.object({ server_url: z.url({ protocol: /^https?$/ }) });

export function mcpRoutes(mcp: McpServers, signIns: McpSignIns): Route[] {
  return [
    route('GET', '/api/mcp/servers', {}, ({ caller }) => (caller === 'host' ? mcp.listInClear() : mcp.list())),
    route('POST', '/api/mcp/servers', { body: pastedDraftSchema }, ({ body }) => mcp.create(body)),
    route('POST', '/api/mcp/servers/import', { body: importBody }, async ({ body }) =>
      mcp.importAll(await (await import('./agent-configs.ts')).withDetectedSecrets(body.servers)),
    ),
    route('PUT', '/api/mcp/servers/:id', { body: pastedDraftSchema.partial() }, ({ params, body }) =>
      mcp.update(params.id, body),
    ),
    route('GET', '/api/mcp/servers/:id/configuration', { access: 'desktop' }, ({ params }) =>
      mcp.revealConfiguration(params.id),
    ),
    route('DELETE', '/api/mcp/servers/:id', {}, ({ params }) => mcp.remove(params.id)),
    route('POST', '/api/mcp/servers/:id/toggle', {}, ({ params }) => mcp.toggle(params.id)),
    route('POST', '/api/mcp/test-connection', { body: mcpServerRefSchema }, ({ body, signal }) =>
      mcp.test(body, signal),
    ),
    route('GET', '/api/mcp/agent-configs', {}, async () => (await import('./agent-configs.ts')).listAgentConfigs()),
    route('POST', '/api/mcp/oauth/check-status', { body: addressBody }, ({ body }) => ({
      authenticated: signIns.isSignedIn(body.server_url),
    })),
    route('POST', '/api/mcp/oauth/login', { body: addressBody }, ({ body, signal }) =>
      mcp.login(body.server_url, signal),
    ),
    route('POST', '/api/mcp/oauth/logout', { body: addressBody }, ({ body }) => signIns.logout(body.server_url)),
    route('GET', '/api/mcp/oauth/authenticated', {}, () => signIns.list()),
  ];
}
