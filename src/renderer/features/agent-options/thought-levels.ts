/*
 * Prepares thought levels for display: the label beside the model name, one common name for the
 * highest level, and the row of chips. Levels count as well-known by their value, not their label,
 * so renaming the top level does not affect the ladder.
 */
import type { TFunction } from 'i18next';
import {
  findChoice,
  type RuntimeSelectOption,
  type SelectChoice,
  translateEffort,
} from '../../base/menus/select-option.ts';

/**
 * The order here is the order of the chips, from lowest to highest.
 */
const THOUGHT_LEVEL_LADDER = ['low', 'medium', 'high', 'xhigh'];
const TOP_LEVELS = ['max', 'ultra'];

export interface LevelChip extends SelectChoice {
  isSupported: boolean;
}

export function getThoughtLevelLabel(option: RuntimeSelectOption | null | undefined): string {
  // A current value that is not among the options is shown as it is. No option or no value gives
  // an empty text, and the caller then leaves out the separator.
  return (option && (findChoice(option.options, option.currentValue)?.label || option.currentValue)) ?? '';
}

export function formatRuntimeSelectorLabel(parts: { modelLabel: string; thoughtLevel?: RuntimeSelectOption | null }) {
  const level = getThoughtLevelLabel(parts.thoughtLevel);
  return level ? `${parts.modelLabel} · ${level}` : parts.modelLabel;
}

/** Agents have different words for their highest level. One that has two keeps them, to tell them apart. */
export function nameTopLevel(option: RuntimeSelectOption, t: TFunction): RuntimeSelectOption {
  if (option.options.filter(isTopLevel).length !== 1) return option;
  const label = t('agent.thoughtLevel.maximum');
  return { ...option, options: option.options.map((level) => (isTopLevel(level) ? { ...level, label } : level)) };
}

/** Well-known levels always make the same ladder, so that each keeps its place from model to model. */
export function buildLevelChips(levels: readonly SelectChoice[], t: TFunction): LevelChip[] {
  // `includes` compares objects, not values, so a placeholder made below counts as unsupported
  // although it looks like a level.
  const toChip = (level: SelectChoice) => ({ ...level, isSupported: levels.includes(level) });
  // One unknown level is enough to give up the ladder, since its rank is not known. An empty list
  // passes this test and yields five unsupported chips.
  if (!levels.every((level) => THOUGHT_LEVEL_LADDER.includes(level.value) || isTopLevel(level))) {
    return levels.map(toChip);
  }
  const ladder = THOUGHT_LEVEL_LADDER.map(
    (value) => findChoice(levels, value) ?? { value, label: translateEffort(t, value) },
  );
  // Agents with both top levels get both chips, six in all; an agent with neither gets an
  // unsupported `max`.
  const top = levels.filter(isTopLevel);
  return [...ladder, ...(top.length > 0 ? top : [{ value: 'max', label: t('agent.thoughtLevel.maximum') }])].map(
    toChip,
  );
}

function isTopLevel({ value }: SelectChoice): boolean {
  return TOP_LEVELS.includes(value);
}
