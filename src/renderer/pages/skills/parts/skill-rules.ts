/*
 * Works on skill records without keeping state: it sorts them into groups by source, filters them
 * by a search, finds the assistants that use one, and words and colours their names. The search
 * covers both the stored texts and the displayed ones, so a skill is found under either. Results
 * follow from the arguments, so a name keeps its avatar tone.
 */
import type { TFunction } from 'i18next';
import type { Assistant } from '../../../../common/records/assistant.ts';
import type { SkillInfo } from '../../../../common/records/skill.ts';
import { resolveFormatLocale } from '../../../base/language/format.ts';
import { getSkillDisplayDescription, getSkillDisplayName } from '../../../state/skills/available-skills.ts';

export type SkillGroup = 'custom' | 'official' | 'extension' | 'auto';

/** Nothing for a source that this window does not know. */
export function getSkillGroup({ source, is_auto_inject }: SkillInfo): SkillGroup | undefined {
  if (source === 'builtin') return is_auto_inject ? 'auto' : 'official';
  return source === 'custom' || source === 'extension' ? source : undefined;
}

export function searchSkills(skills: readonly SkillInfo[], search: string, t: TFunction): readonly SkillInfo[] {
  // A blank search gives back the same array, not a copy.
  if (search.trim() === '') return skills;
  const wanted = search.toLowerCase();
  return skills.filter((skill) =>
    [skill.name, skill.description, getSkillDisplayName(skill.name, t), getSkillDisplayDescription(skill, t)].some(
      (text) => text.toLowerCase().includes(wanted),
    ),
  );
}

export function getAssistantsUsingSkill(name: string, assistants: readonly Assistant[]): Assistant[] {
  return assistants.filter((one) => one.enabled_skills?.includes(name) || one.custom_skill_names?.includes(name));
}

export function formatNameList(names: readonly string[], language: string): string {
  return new Intl.ListFormat(resolveFormatLocale(language)).format(names);
}

export function getSkillAvatarTone(name: string): number {
  // Times 31 plus the next unit: 'ab' gives 97, then 97 * 31 + 98 = 3105, and 3105 % 6 is tone 3.
  // The shift wraps to 32 bits, so a long name can turn the sum negative, hence the Math.abs.
  const hash = name.split('').reduce((sum, unit) => unit.charCodeAt(0) + (sum << 5) - sum, 0);
  return Math.abs(hash) % 6;
}
