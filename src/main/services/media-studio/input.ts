import { z } from 'zod';
import { MAX_IMAGE_COUNT, MAX_REFERENCES } from '../../../common/records/media.ts';

export const requestSchema = z.object({
  // It names a folder.
  id: z
    .string()
    .regex(/^[\w-]{8,64}$/)
    .optional(),
  profileId: z.string(),
  prompt: z.string().trim().min(1),
  automaticRatio: z.boolean().optional(),
  files: z.array(z.string()).max(MAX_REFERENCES).default([]),
  ratio: z
    .string()
    .regex(/^[1-9]\d?:[1-9]\d?$/, 'It must be like "16:9"')
    .optional(),
  resolution: z.string().optional(),
  count: z.number().int().min(1).max(MAX_IMAGE_COUNT).default(1),
  duration: z.number().int().positive().optional(),
  generateAudio: z.boolean().optional(),
  cameraFixed: z.boolean().optional(),
  referenceMode: z.enum(['auto', 'first_frame', 'first_last']).optional(),
  conversationId: z.string().optional(),
});

/** Fails with words for people. */
export function parseInput<Schema extends z.ZodType>(schema: Schema, input: unknown): z.output<Schema> {
  const result = schema.safeParse(input);
  if (result.success) return result.data;
  throw new Error(result.error.issues.map(({ path, message }) => [...path, message].join(': ')).join('; '));
}
