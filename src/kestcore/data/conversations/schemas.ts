/*
 * Checks what windows send to create, clone or change a conversation, and derives the request
 * types from the same schemas. Once the fields in `readFields` are valid, `extra` passes as it
 * came, while the outer objects drop keys they do not know, as zod does by default.
 */
import { z } from 'zod';
import type { ConversationExtra } from '../../../common/records/conversation.ts';
import { pathSchema } from '../files/service.ts';
import { mcpServerRefSchema } from '../mcp/service.ts';

const names = z.array(z.string());
/** The id of what a window names itself, so that it can look for it when no answer came. */
export const chosenIdSchema = z.string().regex(/^[\w-]{1,128}$/, 'An id is made of letters, digits, "-" and "_"');
/**
 * Trimming comes before the length check, so a name made of blanks is refused.
 */
const model = z.object({ provider_id: z.string().trim().min(1), model: z.string().trim().min(1) });

// Windows keep settings of their own in `extra`, so only what the backend reads is checked.
const readFields = z
  .object({
    backend: z.string(),
    agent_id: z.string(),
    workspace: pathSchema,
    default_files: z.array(pathSchema),
    session_mode: z.string(),
    current_model_id: z.string(),
    thought_level: z.string(),
    enabled_skills: names,
    selected_mcp_server_ids: names,
    selected_session_mcp_servers: z.array(z.unknown()),
    pinned: z.boolean(),
    pinned_at: z.number().nullable(),
  })
  .partial();
/**
 * `z.custom` hands on the given value itself, not the parsed one, so the keys that windows add for
 * themselves survive.
 */
const extra = z.custom<ConversationExtra>((value) => readFields.safeParse(value).success, 'This is no valid extra');

const overrides = z
  .object({
    model: z.string(),
    permission: z.string(),
    thought_level: z.string(),
    skill_ids: names,
    disabled_builtin_skill_ids: names,
    mcp_ids: names,
  })
  .partial();

export const creationSchema = z.object({
  id: chosenIdSchema.optional(),
  type: z.string().optional(),
  name: z.string().default(''),
  assistant: z
    .object({ id: z.string(), locale: z.string().optional(), conversation_overrides: overrides.optional() })
    .nullish(),
  model: model.nullish(),
  extra: extra.default(() => ({})),
});
export type Creation = z.infer<typeof creationSchema>;

/**
 * By default a name counts as the user's, and `extra` replaces the old one instead of being
 * merged.
 */
export const updateSchema = z.object({
  name: z.string().optional(),
  name_source: z.enum(['user', 'auto']).default('user'),
  model: model.nullish(),
  extra: extra.optional(),
  merge_extra: z.boolean().default(false),
});
export type Update = z.infer<typeof updateSchema>;

/**
 * Applied when a conversation is set up; until then `readFields` has only made sure of an array.
 */
export const sessionServersSchema = z.array(mcpServerRefSchema).default([]);
