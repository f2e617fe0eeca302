import { z } from 'zod';
import type { McpServerRef, McpTransport } from '../../../common/records/mcp.ts';
import { fillPlaceholders } from './placeholders.ts';

const textsSchema = z.record(z.string(), z.string());

export const transportSchema: z.ZodType<McpTransport> = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('stdio'),
    command: z.string().trim().min(1),
    args: z.array(z.string()).default([]),
    env: textsSchema.default({}),
  }),
  z.object({
    type: z.enum(['http', 'sse', 'streamable_http']).transform((type) => (type === 'sse' ? type : 'http')),
    url: z.url({ protocol: /^https?$/ }),
    headers: textsSchema.optional(),
  }),
]);

export const mcpServerRefSchema: z.ZodType<McpServerRef> = z.object({
  id: z.string(),
  name: z.string(),
  transport: transportSchema,
});

export const serverDraftSchema = z.object({
  name: z.string().trim().min(1),
  description: z.string().optional(),
  transport: transportSchema,
  original_json: z.string().optional(),
  builtin: z.boolean().optional(),
  enabled: z.boolean().optional(),
});

/**
 * As people paste them: documentation leaves keys to the environment. Only a local server's own variables are filled in,
 * since it gets all of ours anyhow. In an address, a header or an argument, a placeholder could send any of our keys to
 * whoever has written the configuration.
 */
export const pastedDraftSchema = serverDraftSchema.extend({
  transport: transportSchema.transform((transport) => {
    if (transport.type !== 'stdio') return transport;
    const env = Object.entries(transport.env).map(([name, value]) => [name, fillPlaceholders(value)]);
    return { ...transport, env: Object.fromEntries(env) };
  }),
});

export type McpServerDraft = z.infer<typeof serverDraftSchema>;
