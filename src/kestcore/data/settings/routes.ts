/*
 * Maps the settings endpoints onto the settings service, with system settings checked field by
 * field and client settings open to any name and value.
 */
import { z } from 'zod';
import { type Route, route } from '../../base/http/route.ts';
import type { SettingsService } from './service.ts';

const systemChanges = z.object({
  language: z.string().min(1).optional(),
  cross_session_message_enabled: z.boolean().optional(),
});
const clientChanges = z.record(z.string(), z.unknown());
/**
 * "a,b" becomes ["a", "b"]. Without the parameter `keys` stays undefined, which the service takes
 * as a request for all settings.
 */
const keysQuery = z.object({
  keys: z
    .string()
    .transform((keys) => keys.split(','))
    .optional(),
});

export function settingsRoutes(settings: SettingsService): Route[] {
  return [
    route('GET', '/api/settings', {}, () => settings.getSystem()),
    route('PATCH', '/api/settings', { body: systemChanges }, ({ body }) => settings.updateSystem(body)),
    route('GET', '/api/settings/client', { query: keysQuery }, ({ query }) => settings.getClient(query.keys)),
    route('PUT', '/api/settings/client', { body: clientChanges }, ({ body }) => settings.updateClient(body)),
  ];
}
