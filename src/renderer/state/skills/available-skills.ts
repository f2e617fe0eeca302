import type { TFunction } from 'i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { SkillInfo } from '../../../common/records/skill.ts';

const NONE: SkillInfo[] = [];

/** Empty while it loads, when it cannot be loaded, and while it is not needed. */
export function useAvailableSkills(isNeeded = true): SkillInfo[] {
  return useSWR(isNeeded ? 'skills-index' : null, () => ipcBridge.fs.listAvailableSkills.invoke()).data ?? NONE;
}

export function getSkillDisplayName(name: string, t: TFunction): string {
  return t(`settings.media.skillNames.${name}`, { defaultValue: name });
}

export function getSkillDisplayDescription({ name, description }: SkillInfo, t: TFunction): string {
  return t(`settings.media.skillDescriptions.${name}`, { defaultValue: '' }) || description;
}
