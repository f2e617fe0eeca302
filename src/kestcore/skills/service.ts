import type { SkillInfo } from '../../common/records/skill.ts';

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
  find(name: string): Promise<Skill | undefined>;
  /** What a session gets: the auto-injected skills that are not switched off, and the enabled ones. */
  forSession(choice: SkillChoice): Promise<Skill[]>;
}
