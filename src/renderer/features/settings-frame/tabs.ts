import { Bot, Cpu, type LucideIcon, Palette, SlidersHorizontal } from 'lucide-react';

interface SettingsTab {
  path: string;
  label: string;
  icon: LucideIcon;
  /** The heading above the tab that opens a group. */
  group?: string;
}

export const SETTINGS_TABS: readonly SettingsTab[] = [
  { path: '/settings/account', label: 'settings.agents', icon: Bot },
  { path: '/settings/commerce', label: 'settings.model', icon: Cpu },
  { path: '/settings/appearance', label: 'settings.appearancePanel', icon: Palette, group: 'settings.groupApp' },
  { path: '/settings/system', label: 'settings.system', icon: SlidersHorizontal },
];
