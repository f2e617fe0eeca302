/*
 * Declares what the provider endpoints accept and hands each checked request to the provider
 * service or to discovery. Saved providers are addressed by id, while the form endpoints work on
 * input that need not be saved. Before discovery runs, `open` or `openForm` turns masks into real
 * keys, so discovery gets keys it can send.
 */
import { z } from 'zod';
import { type Route, route } from '../../base/http/route.ts';
import { detectProtocol, fetchModels } from './discovery.ts';
import type { ProviderManagement } from './service.ts';

const byModel = <Value extends z.ZodType>(value: Value) => z.record(z.string(), value);

/**
 * No field has a default, because an update lays the parsed body over the stored record and a
 * default would overwrite what was not sent. `partial` reaches only the top level: a
 * `bedrock_config` that is sent still needs `auth_method` and `region`, and replaces the stored
 * one whole. Unknown fields, such as an id, are dropped.
 */
const providerChanges = z
  .object({
    platform: z.string().min(1),
    name: z.string().trim().min(1),
    base_url: z.string().trim(),
    is_full_url: z.boolean(),
    api_key: z.string(),
    models: z.array(z.string()),
    enabled: z.boolean(),
    capabilities: z.array(z.unknown()),
    context_limit: z.number().nonnegative(),
    model_protocols: byModel(z.string()),
    model_enabled: byModel(z.boolean()),
    model_health: byModel(
      z.object({
        status: z.enum(['unknown', 'healthy', 'unhealthy']),
        last_check: z.number().optional(),
        latency: z.number().optional(),
        error: z.string().optional(),
      }),
    ),
    model_settings: byModel(
      z.object({
        openai_api_mode: z.enum(['responses', 'chat_completions']).optional(),
        image_input: z.enum(['auto', 'on', 'off']).optional(),
      }),
    ),
    bedrock_config: z.object({
      auth_method: z.string(),
      region: z.string(),
      access_key_id: z.string().optional(),
      secret_access_key: z.string().optional(),
      profile: z.string().optional(),
    }),
  })
  .partial();
/**
 * Only platform and name are required; the service fills in a missing id, address, key, model list
 * and enabled flag.
 */
const providerDraft = providerChanges
  .required({ platform: true, name: true })
  .extend({ id: z.string().min(1).optional() });

const fixWish = z.object({ try_fix: z.boolean().default(false) });
/**
 * Empty strings stand in for a missing address or key, so the service can split and restore them
 * without checking for undefined.
 */
const providerForm = fixWish.extend({
  id: z.string().optional(),
  platform: z.string().default('custom'),
  base_url: z.string().default(''),
  is_full_url: z.boolean().optional(),
  api_key: z.string().default(''),
});
const modelRef = z.object({ provider_id: z.string(), model: z.string().min(1) });

export function providerRoutes(providers: ProviderManagement): Route[] {
  return [
    route('GET', '/api/providers', {}, ({ caller }) =>
      caller === 'host' ? providers.listWithSecrets() : providers.list(),
    ),
    route('POST', '/api/providers', { body: providerDraft }, ({ body }) => providers.create(body)),
    route('PUT', '/api/providers/:id', { body: providerChanges }, ({ params, body }) =>
      providers.update(params.id, body),
    ),
    route('DELETE', '/api/providers/:id', {}, ({ params }) => providers.remove(params.id)),
    route('POST', '/api/providers/:id/models', { body: fixWish }, ({ params, body, signal }) => {
      // Throws for an unknown id before anything is sent to the provider.
      const { provider, keys } = providers.open(params.id);
      return fetchModels(provider, keys, body.try_fix, signal);
    }),
    route('POST', '/api/providers/fetch-models', { body: providerForm }, ({ body, signal }) => {
      const { provider, keys } = providers.openForm(body);
      return fetchModels(provider, keys, body.try_fix, signal);
    }),
    route('POST', '/api/providers/detect-protocol', { body: providerForm }, ({ body, signal }) => {
      // Passes on the restored address and keys alone, as the protocol is what is being looked
      // for.
      const { provider, keys } = providers.openForm(body);
      return detectProtocol(provider.base_url, keys, signal);
    }),
    route('POST', '/api/agents/provider-health-check', { body: modelRef }, ({ body, signal }) =>
      providers.checkHealth(body.provider_id, body.model, signal),
    ),
  ];
}
