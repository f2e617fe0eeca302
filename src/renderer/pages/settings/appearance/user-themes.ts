/*
 * Reads, saves and deletes the user's own themes, which share one client setting. Each write is
 * awaited before a theme is selected.
 */
import type { ThemeRecord } from '../../../../common/records/theme.ts';
import {
  getActiveThemeId,
  readUserThemes,
  selectTheme,
  toUserThemes,
  USER_THEMES_KEY,
} from '../../../base/theme/active-theme.ts';
import { THEME_LIGHT } from '../../../base/theme/engine.ts';
import { changeClientSetting, useClientSetting } from '../../../state/settings/client-setting.ts';

export function useUserThemes(): ThemeRecord[] {
  // Called only so that the component renders again when the setting changes.
  useClientSetting(USER_THEMES_KEY);
  return readUserThemes();
}

/** A new theme is shown at once, and so is a change of the active one. */
export async function saveUserTheme(theme: ThemeRecord): Promise<void> {
  // Asked before the write, after which the id would be found in any case.
  const isNew = !readUserThemes().some(({ id }) => id === theme.id);
  await changeClientSetting(USER_THEMES_KEY, (stored) => {
    const themes = toUserThemes(stored);
    const index = themes.findIndex(({ id }) => id === theme.id);
    // with() copies the array, so the stored one stays untouched and the theme keeps its place.
    return index < 0 ? [...themes, theme] : themes.with(index, theme);
  });
  if (isNew || getActiveThemeId() === theme.id) await selectTheme(theme.id);
}

export async function deleteUserTheme(id: string): Promise<void> {
  await changeClientSetting(USER_THEMES_KEY, (stored) => toUserThemes(stored).filter((theme) => theme.id !== id));
  if (getActiveThemeId() === id) await selectTheme(THEME_LIGHT);
}
