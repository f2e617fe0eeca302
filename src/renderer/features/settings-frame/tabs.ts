/*
 * Builds the list of settings tabs: the built-in ones in a fixed order, then one for each
 * extension. With a commercial account some built-in tabs are swapped for others first, and only
 * then are the text keys translated, so replacements go through the same translation. Whether the
 * desktop entry is in the list is settled once, when the module loads.
 */
import type { TFunction } from 'i18next';
import {
  Archive,
  Bot,
  Brain,
  CircleUser,
  Coins,
  Cpu,
  Globe,
  type LucideIcon,
  Palette,
  PawPrint,
  Plug,
  Puzzle,
  SlidersHorizontal,
  Sparkles,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ExtensionSettingsTab } from '../../../common/api/extensions.ts';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { useExtensionSettingsTabs } from './extension-tabs.ts';

interface SettingsTab {
  /**
   * Serves as the tab's identity: replacements are matched by it, and the navigation uses it as
   * React key.
   */
  path: string;
  label: string;
  icon: LucideIcon;
  /** The heading above the tab that opens a group. */
  group?: string;
}

/** Labels and groups are keys of texts here. */
const BUILTIN_TABS: readonly SettingsTab[] = [
  { path: '/settings/account', label: 'settings.agents', icon: Bot },
  { path: '/settings/commerce', label: 'settings.model', icon: Cpu },
  { path: '/settings/skills', label: 'settings.skills', icon: Sparkles, group: 'settings.groupAiCore' },
  { path: '/settings/tools', label: 'settings.tools', icon: Plug },
  { path: '/settings/appearance', label: 'settings.appearancePanel', icon: Palette, group: 'settings.groupApp' },
  { path: '/settings/webui', label: 'settings.webui', icon: Globe },
  ...(isDesktopApp() ? [{ path: '/settings/pet', label: 'pet.desktopPet', icon: PawPrint }] : []),
  { path: '/settings/system', label: 'settings.system', icon: SlidersHorizontal },
  { path: '/settings/memory', label: 'settings.memory.title', icon: Brain },
  { path: '/settings/archived', label: 'settings.archived.navLabel', icon: Archive, group: 'settings.archived.title' },
];

/** The account edition's tabs take the places of those with the same paths. */
const ACCOUNT_TABS: readonly SettingsTab[] = [
  { path: '/settings/account', label: 'settings.account.title', icon: CircleUser },
  { path: '/settings/commerce', label: 'settings.commerce.title', icon: Coins },
];

export function useSettingsTabs(): SettingsTab[] {
  // A replacement takes the whole entry, in place: '/settings/account' stays first but changes its
  // label and icon. A `group` of the replaced tab would be lost unless the replacement has one
  // too, and a replacement whose path matches no built-in tab would not show up.
  const replacements = useAuth().commercial ? ACCOUNT_TABS : [];
  const builtin = BUILTIN_TABS.map((tab) => replacements.find(({ path }) => path === tab.path) ?? tab);
  // Extension data is undefined until it is loaded, so the list starts with the built-in tabs and
  // grows later.
  return buildSettingsTabs(useTranslation().t, builtin, useExtensionSettingsTabs().data ?? []);
}

function buildSettingsTabs(
  t: TFunction,
  builtin: readonly SettingsTab[],
  ofExtensions: readonly ExtensionSettingsTab[],
): SettingsTab[] {
  // An absent `group` stays undefined, which draws no heading. Extension labels are shown as they
  // come, not translated. The id is encoded to stay within one path segment: 'a/b' becomes
  // 'a%2Fb'.
  return [
    ...builtin.map((tab) => ({ ...tab, label: t(tab.label), group: tab.group && t(tab.group) })),
    ...ofExtensions.map(({ id, label }) => ({ path: `/settings/ext/${encodeURIComponent(id)}`, label, icon: Puzzle })),
  ];
}
