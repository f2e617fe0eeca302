import type { ThemeRecord } from '../../../../common/records/theme.ts';
import { getActiveThemeId, readUserThemes, selectTheme, USER_THEMES_KEY } from '../../../base/theme/active-theme.ts';
import { THEME_LIGHT } from '../../../base/theme/engine.ts';
import { storeClientSetting, useClientSetting } from '../../../state/settings/client-setting.ts';

export function useUserThemes(): ThemeRecord[] {
  useClientSetting(USER_THEMES_KEY);
  return readUserThemes();
}

/** A new theme is shown at once, and so is a change of the active one. */
export async function saveUserTheme(theme: ThemeRecord): Promise<void> {
  const themes = readUserThemes();
  const index = themes.findIndex(({ id }) => id === theme.id);
  await storeClientSetting(USER_THEMES_KEY, index < 0 ? [...themes, theme] : themes.with(index, theme));
  if (index < 0 || getActiveThemeId() === theme.id) await selectTheme(theme.id);
}

export async function deleteUserTheme(id: string): Promise<void> {
  const others = readUserThemes().filter((theme) => theme.id !== id);
  await storeClientSetting(USER_THEMES_KEY, others);
  if (getActiveThemeId() === id) await selectTheme(THEME_LIGHT);
}
