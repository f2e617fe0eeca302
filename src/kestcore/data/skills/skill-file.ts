import { z } from 'zod';

const FRONT_MATTER = /^\uFEFF?---[ \t]*\r?\n(.*?)^---[ \t]*\r?$/ms;

const frontMatterSchema = z.object({
  name: z.string().trim().min(1).optional(),
  description: z.string().trim().default(''),
  name_i18n: z.record(z.string(), z.string()).optional(),
  auto_inject: z.boolean().default(false),
});

/** Splits a SKILL.md into its front matter and its instructions. Throws when the front matter is missing or broken. */
export async function parseSkillFile(content: string) {
  const match = FRONT_MATTER.exec(content);
  if (match?.index !== 0) throw new Error('It does not begin with front matter');
  const { parse } = await import('yaml');
  const fields = frontMatterSchema.safeParse(parse(match[1] ?? '') ?? {});
  if (!fields.success) throw new Error(z.prettifyError(fields.error));
  return { ...fields.data, text: content.slice(match[0].length).trim() };
}
