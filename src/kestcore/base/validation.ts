import { z } from 'zod';
import { ApiError } from './errors.ts';

/** What a caller sent, as the schema reads it. Throws BAD_REQUEST, saying what is wrong with it. */
export function parseInput<Value>(schema: z.ZodType<Value>, input: unknown): Value {
  const result = schema.safeParse(input);
  if (!result.success) throw new ApiError('BAD_REQUEST', z.prettifyError(result.error));
  return result.data;
}
