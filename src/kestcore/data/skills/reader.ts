import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { SkillInfo } from '../../../common/records/skill.ts';
import { fillSkillFolder } from '../../../common/selected-skills.ts';
import { errorMessage, hasErrorCode } from '../../../common/values.ts';
import { parseSkillFile, SKILL_FILE } from './skill-file.ts';

/** `location` is the path of the skill's SKILL.md. */
export interface Skill extends SkillInfo {
  folder: string;
  /** The instructions: SKILL.md without its front matter. */
  text: string;
}

/**
 * Answers a function that reads the skills in `parent`, one folder each. It looks anew at every call, because users
 * and agents put skills there while we run, but parses only what has changed.
 */
export function createSkillReader(parent: string, source: Skill['source']) {
  let known = new Map<string, Promise<Skill | undefined>>();

  return async (): Promise<Skill[]> => {
    const seen: typeof known = new Map();
    const reading = (await listFolder(parent)).map(async (name) => {
      const folder = join(parent, name);
      // What is wrong with it comes up again when it is read.
      const file = await stat(join(folder, SKILL_FILE)).catch(() => undefined);
      const version = [name, file?.ino, file?.size, file?.ctimeMs].join('/');
      const skill = known.get(version) ?? readSkill(folder, source);
      seen.set(version, skill);
      return skill;
    });
    const skills = await Promise.all(reading);
    known = seen;
    return skills.filter((skill) => skill !== undefined);
  };
}

/** Empty when there is no such folder. */
export function listFolder(folder: string): Promise<string[]> {
  return readdir(folder).catch((error: unknown) => {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  });
}

async function readSkill(folder: string, source: Skill['source']): Promise<Skill | undefined> {
  const location = join(folder, SKILL_FILE);
  try {
    const content = await readFile(location, 'utf8');
    const { name = basename(folder), auto_inject, ...rest } = await parseSkillFile(content);
    // Only now: in the front matter, a path of Windows would be read as escapes.
    const texts = {
      description: fillSkillFolder(rest.description, location),
      text: fillSkillFolder(rest.text, location),
    };
    return { name, ...rest, ...texts, folder, location, source, is_auto_inject: source === 'builtin' && auto_inject };
  } catch (error) {
    // One broken skill must not take the others with it.
    const isSkill = !hasErrorCode(error, 'ENOENT', 'ENOTDIR');
    if (isSkill) console.warn(`[skills] ${location} is passed over: ${errorMessage(error)}`);
    return undefined;
  }
}
