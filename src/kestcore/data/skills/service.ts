import { readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { SkillInfo } from '../../../common/records/skill.ts';
import { errorMessage, hasErrorCode } from '../../../common/values.ts';
import { parseSkillFile } from './skill-file.ts';

const BUILTIN_FOLDER = join(import.meta.dirname, 'builtin');

/** `location` is the path of the skill's SKILL.md. */
export interface Skill extends SkillInfo {
  folder: string;
  /** The instructions: SKILL.md without its front matter. */
  text: string;
}

export interface SkillChoice {
  /** Names of the optional skills that are switched on; unknown ones are passed over. */
  enabled?: readonly string[];
  /** Names of the auto-injected built-in skills that are switched off. */
  disabledBuiltin?: readonly string[];
}

export interface SkillService {
  list(): Promise<SkillInfo[]>;
  /** In the order of the names. An unknown one is passed over. */
  findAll(names: readonly string[]): Promise<Skill[]>;
  /** What a session gets: the auto-injected skills that are not switched off, and the enabled ones. */
  forSession(choice: SkillChoice): Promise<Skill[]>;
}

/** Where the user's own skills are, one folder each. */
export function customSkillsFolder(dataDir: string): string {
  return join(dataDir, 'skills');
}

/** The folders are read anew at every call, because users and agents put skills there while we run. */
export function createSkillService(dataDir: string, builtinFolder = BUILTIN_FOLDER): SkillService {
  async function readAll(): Promise<Skill[]> {
    const found = await Promise.all([
      readSkills(builtinFolder, 'builtin'),
      readSkills(customSkillsFolder(dataDir), 'custom'),
    ]);
    // The user's own skill takes the place of a built-in one of the same name.
    const byName = new Map(found.flat().map((skill) => [skill.name, skill]));
    return [...byName.values()].sort((a, b) => a.name.localeCompare(b.name));
  }

  return {
    list: async () => (await readAll()).map(({ folder: _folder, text: _text, ...info }) => info),
    async findAll(names) {
      const all = names.length > 0 ? await readAll() : [];
      return names.flatMap((name) => all.find((skill) => skill.name === name) ?? []);
    },
    forSession: async ({ enabled = [], disabledBuiltin = [] }) =>
      (await readAll()).filter(
        ({ name, is_auto_inject }) => enabled.includes(name) || (is_auto_inject && !disabledBuiltin.includes(name)),
      ),
  };
}

async function readSkills(parent: string, source: Skill['source']): Promise<Skill[]> {
  const names = await readdir(parent).catch((error: unknown) => {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  });
  const skills = await Promise.all(names.map((name) => readSkill(join(parent, name), source)));
  return skills.filter((skill) => skill !== undefined);
}

async function readSkill(folder: string, source: Skill['source']): Promise<Skill | undefined> {
  const location = join(folder, 'SKILL.md');
  try {
    const { name = basename(folder), auto_inject, ...rest } = await parseSkillFile(await readFile(location, 'utf8'));
    return { name, ...rest, folder, location, source, is_auto_inject: source === 'builtin' && auto_inject };
  } catch (error) {
    // One broken skill must not take the others with it.
    const isSkill = !hasErrorCode(error, 'ENOENT', 'ENOTDIR');
    if (isSkill) console.warn(`[skills] ${location} is passed over: ${errorMessage(error)}`);
    return undefined;
  }
}
