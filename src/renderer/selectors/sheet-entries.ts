import type { ReactNode } from 'react';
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
  current: string | null | undefined;
  onSelect(value: string): void;
}

/** An entry that shows the current choice and opens the others. A list, which is empty when there is no choice. */
export function buildChoiceEntry({ choices, current, onSelect, ...entry }: ChoiceEntry): MobileActionSheetEntry[] {
  if (choices.length === 0) return [];
  const options = choices.map(({ value, label, description }) => ({
    key: value,
    label,
    description,
    active: value === current,
  }));
  return [{ ...entry, meta: findChoice(choices, current)?.label, submenu: { title: entry.label, options, onSelect } }];
}
