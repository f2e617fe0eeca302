/*
 * Checks file references at run time: kind selects one of three shapes, and a path with a NUL
 * character is refused in each.
 */
import { z } from 'zod';
import type { FileRef } from '../../common/records/file.ts';

export const pathSchema = z.string().refine((path) => !path.includes('\0'), 'A path cannot hold a NUL character');

export const fileRefSchema: z.ZodType<FileRef> = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('project'), pe_id: z.string(), relative_path: pathSchema }),
  z.object({ kind: z.literal('upload'), path: pathSchema }),
  z.object({ kind: z.literal('local'), path: pathSchema }),
]);
