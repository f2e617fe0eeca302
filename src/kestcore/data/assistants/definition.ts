import { isDeepStrictEqual } from 'node:util';
import type { Assistant, AssistantDefaults, AssistantDraft } from '../../../common/records/assistant.ts';
import { KESTRIX_AGENT_ID } from '../agents/service.ts';

/** All that makes an assistant, whatever its source. */
export interface Definition
  extends Omit<Assistant, 'id' | 'source' | 'agent' | 'agent_status' | 'team_selectable' | 'team_block_reason'> {
  disabled_builtin_skills: string[];
  defaults: AssistantDefaults;
}

export type Changes = Partial<Definition>;

export const BLANK_DEFINITION: Definition = {
  name: '',
  enabled: true,
  sort_order: 0,
  agent_id: KESTRIX_AGENT_ID,
  enabled_skills: [],
  custom_skill_names: [],
  disabled_builtin_skills: [],
  prompts: [],
  models: [],
  defaults: {
    model: { mode: 'auto' },
    permission: { mode: 'auto' },
    thought_level: { mode: 'auto' },
    skills: { mode: 'fixed', value: [] },
    mcps: { mode: 'auto', value: [] },
  },
};

/** What lies over `base` once the fields present in `draft` are saved. */
export function applyDraft(base: Definition, changes: Changes, draft: Partial<AssistantDraft>): Changes {
  const { recommended_prompts, defaults, name, description, ...plain } = draft;
  const next: Changes = { ...changes, ...plain };

  // The editor sends back the text it showed. One of the base's own texts is no edit, in whichever language;
  // any other must win in every language, so it empties the translations.
  function editText<Key extends 'name' | 'description' | 'prompts'>(key: Key, text: Definition[Key] | undefined) {
    if (text === undefined) return;
    const translations = `${key}_i18n` as const;
    const known = [base[key], ...Object.values(base[translations] ?? {})];
    if (known.some((each) => isDeepStrictEqual(each, text))) {
      delete next[key];
      delete next[translations];
    } else {
      Object.assign(next, { [key]: text, [translations]: {} });
    }
  }
  editText('name', name);
  editText('description', description);
  editText('prompts', recommended_prompts);

  // The list of skills travels in two places, and a caller may send either.
  const skills = draft.enabled_skills ?? defaults?.skills?.value;
  if (defaults || skills) {
    const merged = { ...(changes.defaults ?? base.defaults), ...defaults };
    // A list that comes alone attaches skills, which would do nothing while the last used ones are taken.
    const mode = defaults ? merged.skills.mode : 'fixed';
    next.defaults = { ...merged, skills: { mode, value: skills ?? merged.skills.value } };
  }
  if (skills) next.enabled_skills = skills;

  // What equals the base is not kept, so that it follows later releases.
  const baseValues = new Map(Object.entries(base));
  return Object.fromEntries(
    Object.entries(next).filter(([key, value]) => !isDeepStrictEqual(value, baseValues.get(key))),
  );
}
