/*
 * Turns the modes an agent reports into entries with translated words. A table keyed by backend
 * and mode value supplies a level and fixed texts for known pairs; other modes keep their own data
 * and only get their label formatted. The phone variant builds on the same result and may replace
 * the description.
 */
import type { TFunction } from 'i18next';
import type { SelectChoice } from '../../base/menus/select-option.ts';

/** How much an agent may do without asking. */
export type PermissionLevel = 'request' | 'assist' | 'full';

export interface PermissionMode extends SelectChoice {
  /**
   * Absent for modes that the table does not know.
   */
  level?: PermissionLevel;
}

/**
 * Keys join backend and mode value with a space, because a value such as `auto` has a meaning only
 * within its backend. The second item of each pair is the last part of a translation key.
 */
const PERMISSION_MENU_LEVELS = new Map<string, [level: PermissionLevel, descriptionKey: string]>([
  ['codex read-only', ['request', 'codexReadOnly']],
  ['codex auto', ['assist', 'codexWorkspace']],
  ['codex full-access', ['full', 'codexFull']],
  ['kestrix default', ['request', 'kestrixDefault']],
  ['kestrix auto_edit', ['assist', 'kestrixEdit']],
  ['kestrix yolo', ['full', 'kestrixFull']],
]);

/** Modes whose meaning we know get the same words for every agent. */
export function describeMode(
  mode: SelectChoice,
  backend: string | undefined,
  t: TFunction,
  formatLabel = (other: SelectChoice) => translateModeLabel(other, t),
): PermissionMode {
  // Without a backend the key starts with `undefined`, which matches no entry.
  const known = PERMISSION_MENU_LEVELS.get(`${backend} ${mode.value}`);
  // A formatter that returns an empty text falls back to the mode's own label.
  if (!known) return { ...mode, label: formatLabel(mode) || mode.label };
  const [level, descriptionKey] = known;
  return {
    value: mode.value,
    level,
    label: t(`agentMode.permissionMenu.${level}`),
    description: t(`agentMode.permissionMenu.${descriptionKey}`),
  };
}

/** On a phone, where there is room for more words. */
export function describeModeInSheet(mode: SelectChoice, backend: string | undefined, t: TFunction): SelectChoice {
  const { value, label, description } = describeMode(mode, backend, t);
  const key = `agentMode.managedDescription.${value}`;
  return {
    value,
    label,
    description: backend === 'codex' ? t(key, { defaultValue: mode.description ?? '' }) : description,
  };
}

/**
 * A mode without a translation shows the label it came with.
 */
function translateModeLabel({ value, label }: SelectChoice, t: TFunction): string {
  return t(`agentMode.${value}`, { defaultValue: label });
}
