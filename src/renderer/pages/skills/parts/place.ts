import { useLocation } from 'react-router';
import { isRecord } from '../../../../common/values.ts';

export type SkillsTab = 'custom' | 'official';

/** The skills' pages stand in two places, and hand on the tab that the list was left on. */
export function useSkillsPlace(): { basePath: string; tab: SkillsTab } {
  const { pathname, state } = useLocation();
  return {
    basePath: pathname.startsWith('/skills') ? '/skills' : '/settings/skills',
    tab: isRecord(state) && state.skillsTab === 'official' ? 'official' : 'custom',
  };
}
