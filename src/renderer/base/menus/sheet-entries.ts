import type { ReactNode } from 'react';
import { i18n } from '../language/i18n.ts';
import { findChoice, type SelectChoice } from './select-option.ts';

export interface MobileActionSheetOption {
  key: string;
  label: string;
  description?: string;
  active?: boolean;
}

export interface MobileActionSheetSubmenu {
  title: string;
  options: MobileActionSheetOption[];
  onSelect(key: string): void;
  emptyText?: string;
  /** False for a plain list of actions, which closes the sheet. */
  selectable?: boolean;
  multiSelect?: boolean;
}

export interface MobileActionSheetEntry {
  key: string;
  label: string;
  icon?: ReactNode;
  description?: string;
  /** A short text at the end of the row. */
  meta?: string;
  variant?: 'muted';
  disabled?: boolean;
  dividerBefore?: boolean;
  onClick?(): void;
  submenu?: MobileActionSheetSubmenu;
}

interface ChoiceEntry extends Pick<MobileActionSheetEntry, 'key' | 'label' | 'icon' | 'disabled'> {
  choices: readonly SelectChoice[];
  /** Stands in place of the choices. Without it there is no entry that has none. */
  emptyText?: string;
  onSelect(value: string): void;
}

/** An entry that shows the current choice and opens the others. A list, which may be empty. */
export function buildChoiceEntry({ current, ...entry }: ChoiceEntry & { current: string | null | undefined }) {
  return buildEntry(entry, [current], findChoice(entry.choices, current)?.label, false);
}

/** The same for choices that are switched on and off. */
export function buildMultiChoiceEntry({ selected, ...entry }: ChoiceEntry & { selected: readonly string[] }) {
  const meta = selected.length > 0 ? i18n.t('common.selectedCount', { count: selected.length }) : undefined;
  return buildEntry(entry, selected, meta, true);
}

function buildEntry(
  { choices, emptyText, onSelect, ...entry }: ChoiceEntry,
  active: readonly unknown[],
  meta: string | undefined,
  multiSelect: boolean,
): MobileActionSheetEntry[] {
  if (choices.length === 0 && !emptyText) return [];
  const options = choices.map(({ value, label, description }) => ({
    key: value,
    label,
    description,
    active: active.includes(value),
  }));
  return [{ ...entry, meta, submenu: { title: entry.label, options, emptyText, onSelect, multiSelect } }];
}
