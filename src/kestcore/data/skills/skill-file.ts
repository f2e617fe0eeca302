import { z } from 'zod';
import { MAX_FRONT_MATTER_LENGTH } from '../../../common/records/skill.ts';
import { SkillFault } from './fault.ts';

export const SKILL_FILE = 'SKILL.md';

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
  if (match?.index !== 0) throw frontMatterFault('It does not begin with front matter');
  const head = match[1] ?? '';
  if (head.length > MAX_FRONT_MATTER_LENGTH) throw frontMatterFault('The front matter is too long');
  const { parseDocument } = await import('yaml');
  // The parser's search for a key that stands twice takes as long as the number of keys squared.
  const document = parseDocument(head, { uniqueKeys: false });
  const [error] = document.errors;
  // The opening dashes are the file's first line.
  if (error) throw frontMatterFault(error.message, (error.linePos?.[0].line ?? 0) + 1, error.linePos?.[0].col);
  const fields = frontMatterSchema.safeParse(document.toJS() ?? {});
  if (!fields.success) throw frontMatterFault(z.prettifyError(fields.error));
  return { ...fields.data, text: content.slice(match[0].length).trim() };
}

export function frontMatterFault(message: string, line = 1, column = 1): SkillFault {
  return new SkillFault('SKILL_INVALID_FRONTMATTER', message, { error_path: SKILL_FILE, line, column });
}
