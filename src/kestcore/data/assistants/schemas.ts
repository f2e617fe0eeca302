/*
 * Describes the input for assistants: drafts that are created or edited, and entries that are
 * imported. Both share the common fields; a draft adds defaults, an import an id, models and
 * translations.
 */
import { z } from 'zod';

const names = z.array(z.string());
const mode = z.enum(['auto', 'fixed']);
const singleDefault = z.object({ mode, value: z.string().optional() });
/**
 * A missing list becomes an empty one, whereas a single default may lack its value.
 */
const listDefault = z.object({ mode, value: names.default([]) });

/**
 * A name of mere spaces is refused, but an accepted one is not trimmed.
 */
const commonFields = z.object({
  name: z.string().refine((name) => name.trim() !== '', 'An assistant needs a name'),
  description: z.string().optional(),
  avatar: z.string().optional(),
  agent_id: z.string().min(1).optional(),
  enabled_skills: names.optional(),
  custom_skill_names: names.optional(),
  disabled_builtin_skills: names.optional(),
});

export const draftSchema = commonFields.extend({
  recommended_prompts: names.optional(),
  defaults: z
    .object({
      model: singleDefault,
      permission: singleDefault,
      thought_level: singleDefault,
      skills: listDefault,
      mcps: listDefault,
    })
    .partial()
    .optional(),
});

/**
 * The id must be present but may be empty; the service then makes one.
 */
export const importedSchema = commonFields.extend({
  id: z.string(),
  prompts: names.optional(),
  models: names.optional(),
  name_i18n: z.record(z.string(), z.string()).optional(),
  description_i18n: z.record(z.string(), z.string()).optional(),
  prompts_i18n: z.record(z.string(), names).optional(),
});
