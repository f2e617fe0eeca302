import { isAbsolute } from 'node:path';
import { z } from 'zod';
import type { FileRef } from '../../../common/records/file.ts';

export const pathSchema = z.string().refine((path) => !path.includes('\0'), 'A path cannot hold a NUL character');

export const absolutePathSchema = pathSchema.refine(isAbsolute, 'The path must be absolute');

export const projectEntrySchema = z.object({ pe_id: z.string(), relative_path: pathSchema });

export const fileRefSchema: z.ZodType<FileRef> = z.discriminatedUnion('kind', [
  projectEntrySchema.extend({ kind: z.literal('project') }),
  z.object({ kind: z.literal('upload'), path: pathSchema }),
  z.object({ kind: z.literal('local'), path: pathSchema }),
]);
