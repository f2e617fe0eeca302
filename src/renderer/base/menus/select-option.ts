import type { TFunction } from 'i18next';

export interface SelectChoice {
  value: string;
  label: string;
  description?: string;
}

/** One setting of an agent, as the selectors show it. */
export interface RuntimeSelectOption {
  id: string;
  category: string;
  currentValue: string | null;
  options: SelectChoice[];
}

export const THOUGHT_LEVEL_IDS = ['thought_level', 'reasoning_effort'];

export function findChoice<Choice extends { value: string }>(
  choices: readonly Choice[],
  value: string | null | undefined,
): Choice | undefined {
  return choices.find((choice) => choice.value === value);
}

/** Our word for a thought level; `fallback` for a level that we do not know. */
export function translateEffort(t: TFunction, value: string, fallback = value): string {
  return t(`settings.media.effort.${value}`, { defaultValue: fallback });
}

export function translateLevels(t: TFunction, levels: RuntimeSelectOption | null): RuntimeSelectOption | null {
  return (
    levels && {
      ...levels,
      options: levels.options.map((level) => ({ ...level, label: translateEffort(t, level.value, level.label) })),
    }
  );
}
