import type { TFunction } from 'i18next';
import useSWR, { mutate, type SWRConfiguration } from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { SkillInfo } from '../../../common/records/skill.ts';

const SKILLS_KEY = 'skills.list';
const NONE: SkillInfo[] = [];

const listSkills = () => ipcBridge.fs.listAvailableSkills.invoke();

/** Empty while it loads, when it cannot be loaded, and while it is not needed. */
export function useAvailableSkills(isNeeded = true) {
  const { data: skills = NONE, isLoading } = useSWR(isNeeded ? SKILLS_KEY : null, listSkills);
  return { skills, isLoading };
}

/** For views that show loading and failure. Each reads anew, since agents add skills too. */
export function useSkillList(options?: SWRConfiguration<SkillInfo[], unknown>) {
  return useSWR<SkillInfo[], unknown>(SKILLS_KEY, listSkills, { dedupingInterval: 0, ...options });
}

export async function reloadSkills(): Promise<void> {
  await mutate(SKILLS_KEY);
}

/** The skills that load by themselves wherever they are not switched off. */
export function listAutoSkills(skills: readonly Pick<SkillInfo, 'name' | 'source' | 'is_auto_inject'>[]): string[] {
  return skills.filter((skill) => skill.source === 'builtin' && skill.is_auto_inject).map(({ name }) => name);
}

export function getSkillDisplayName(name: string, t: TFunction): string {
  return t(`settings.media.skillNames.${name}`, { defaultValue: name });
}

export function getSkillDisplayDescription({ name, description }: SkillInfo, t: TFunction): string {
  const translated = t(`settings.media.skillDescriptions.${name}`, { defaultValue: '' });
  // Some tables only repeat the name there.
  return translated && translated !== getSkillDisplayName(name, t) ? translated : description;
}
