import { z } from 'zod';
import { chosenIdSchema } from '../../data/conversations/schemas.ts';

const text = z.string().trim().min(1);
const description = z.string().default('');

const schedule = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('cron'), expr: z.string().trim(), tz: z.string().trim().optional(), description }),
  z.object({ kind: z.literal('every'), everyMs: z.int().min(1_000), description }),
]);

const agentConfig = z
  .object({
    name: z.string(),
    assistant_id: z.string(),
    mode: z.string(),
    model_id: z.string(),
    workspace: z.string(),
    config_options: z.record(z.string(), z.string()),
    model: z.object({ provider_id: text, model: text, use_model: z.string().optional() }),
  })
  .partial();

const optionalFields = z
  .object({
    description: z.string(),
    execution_mode: z.enum(['existing', 'new_conversation']),
    agent_config: agentConfig,
    conversation_title: z.string(),
    max_retries: z.int().min(0).max(10),
    queue_enabled: z.boolean(),
  })
  .partial();

export const draftSchema = optionalFields.extend({
  id: chosenIdSchema.optional(),
  name: text,
  schedule,
  prompt: text,
  conversation_id: z.string().optional(),
  created_by: z.enum(['user', 'agent']).optional(),
});
export type JobDraft = z.infer<typeof draftSchema>;

/** A run that is asked for twice under one name begins once. */
export const runBody = z.object({ id: chosenIdSchema.optional() });

export const changesSchema = optionalFields
  .extend({ name: text, schedule, message: text, enabled: z.boolean() })
  .partial();
export type JobChanges = z.infer<typeof changesSchema>;
