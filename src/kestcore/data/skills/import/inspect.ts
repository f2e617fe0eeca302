/*
 * Decides whether a candidate may be installed, and under which name. The listed files are checked
 * for links, size and number before any content is read, so an oversized skill is refused cheaply.
 * Then SKILL.md alone is read and parsed for the name and description. The first broken rule
 * throws a `SkillFault`, which the import records for this candidate.
 */
import { isPortableName } from '../../../../common/portable-name.ts';
import { SKILL_LIMITS } from '../../../../common/records/skill.ts';
import { SkillFault } from '../fault.ts';
import { frontMatterFault, parseSkillFile, SKILL_FILE } from '../skill-file.ts';
import type { Candidate, SourceFile } from './source.ts';

const MAX_FILES = 10_000;
const MAX_NAME_BYTES = 255;

/** The name and the files of a skill that may be imported. Nothing but its SKILL.md has been read yet. */
export async function inspectSkill(candidate: Candidate): Promise<{ name: string; files: SourceFile[] }> {
  const files: SourceFile[] = [];
  for await (const file of candidate.listFiles()) {
    checkFile(file);
    // `push` answers the new length, so the 10,001st file ends the listing at once.
    if (files.push(file) > MAX_FILES) throw new SkillFault('SKILL_IMPORT_FAILED', 'The skill has too many files');
  }
  const actual_bytes = files.reduce((sum, { size }) => sum + size, 0);
  const limit_bytes = SKILL_LIMITS.max_total_bytes;
  if (actual_bytes > limit_bytes) {
    throw new SkillFault('SKILL_IMPORT_TOTAL_TOO_LARGE', 'The skill is too large', { actual_bytes, limit_bytes });
  }

  const instructions = files.find(({ path }) => path === SKILL_FILE);
  if (!instructions) throw new SkillFault('SKILL_IMPORT_NO_SKILL_FOUND', `${SKILL_FILE} is not a file`);
  // Without a name in the front matter, the candidate's own name counts, and it has to pass the
  // same check.
  const { name = candidate.name, description } = await parseSkillFile(String(await instructions.read()));
  // The limit is in bytes, not characters: 128 times "é" makes 256 bytes in UTF-8 and is refused.
  if (!isPortableName(name) || Buffer.byteLength(name) > MAX_NAME_BYTES) {
    throw new SkillFault('SKILL_IMPORT_INVALID_NAME', `"${name}" cannot be the name of a folder`);
  }
  if (description === '') throw frontMatterFault('The front matter has no description');
  return { name, files };
}

function checkFile({ path: error_path, isLink, size: actual_bytes }: SourceFile): void {
  if (isLink) throw new SkillFault('SKILL_IMPORT_SYMLINK_ENTRY', `${error_path} is a link`, { error_path });
  const limit_bytes = SKILL_LIMITS.max_file_bytes;
  if (actual_bytes <= limit_bytes) return;
  const details = { error_path, actual_bytes, limit_bytes };
  throw new SkillFault('SKILL_IMPORT_FILE_TOO_LARGE', `${error_path} is too large`, details);
}
