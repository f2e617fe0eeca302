import { z } from 'zod';
import { type Route, route } from '../../base/http/route.ts';
import type { ConnectionTester } from './connection-tester.ts';
import type { AgentManagement } from './service.ts';

// The system cannot pass a NUL to a program, nor a name with "=" in its environment.
const text = z.string().regex(/^[^\0]*$/);
const variables = z.record(z.string().regex(/^[^=\0]+$/), text);

const agentDraft = z.object({
  name: z.string().trim().min(1),
  command: text.trim().min(1),
  args: z.array(text).optional(),
  env: variables.optional(),
  icon: z.string().optional(),
  description: z.string().optional(),
});
const unsavedAgent = agentDraft.pick({ command: true, args: true, env: true }).extend({ id: z.string().optional() });
const overrides = z.object({ command_override: text.trim().nullish(), env_override: variables.nullish() });
const searchPath = z.object({ path: text });
const enabledChange = z.object({ enabled: z.boolean() });

export function agentRoutes(agents: AgentManagement, tester: ConnectionTester): Route[] {
  return [
    route('GET', '/api/agents/management', {}, () => agents.refresh()),
    route('POST', '/api/agents/refresh', {}, () => agents.refresh()),
    route('PUT', '/api/agents/search-path', { body: searchPath, access: 'desktop' }, ({ body }) => {
      process.env.PATH = body.path;
      agents.refresh();
    }),
    route('POST', '/api/agents/custom', { body: agentDraft }, ({ body }) => agents.createCustom(body)),
    route('POST', '/api/agents/custom/try-connect', { body: unsavedAgent }, ({ body, signal }) =>
      tester.testDraft(body, signal),
    ),
    route('POST', '/api/agents/:id/health-check', {}, ({ params, signal }) => tester.testListed(params.id, signal)),
    route('PUT', '/api/agents/custom/:id', { body: agentDraft.partial() }, ({ params, body }) =>
      agents.updateCustom(params.id, body),
    ),
    route('DELETE', '/api/agents/custom/:id', {}, ({ params }) => agents.removeCustom(params.id)),
    route('PATCH', '/api/agents/:id/enabled', { body: enabledChange }, ({ params, body }) =>
      agents.setEnabled(params.id, body.enabled),
    ),
    route('GET', '/api/agents/:id/overrides', {}, ({ params }) => agents.overridesOf(params.id)),
    route('PUT', '/api/agents/:id/overrides', { body: overrides }, ({ params, body }) =>
      agents.setOverrides(params.id, body),
    ),
  ];
}
