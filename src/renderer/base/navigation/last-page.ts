import { HOME_PATH, isSettingsPath } from './navigation.ts';

const LAST_NON_SETTINGS_PATH_KEY = 'kest:last-non-settings-path';

let lastPath: string | undefined;

/** Notes the way back out of the settings. It is kept over a reload. */
export function rememberLastPage(path: string): void {
  if (isSettingsPath(path)) return;
  lastPath = path;
  try {
    sessionStorage.setItem(LAST_NON_SETTINGS_PATH_KEY, path);
  } catch {
    // The copy in memory serves until the next reload.
  }
}

/** There is no way back to what was deleted. */
export function forgetPage(path: string): void {
  if (getLastNonSettingsPath() === path) rememberLastPage(HOME_PATH);
}

export function getLastNonSettingsPath(): string {
  try {
    const path = lastPath ?? sessionStorage.getItem(LAST_NON_SETTINGS_PATH_KEY);
    return path && !isSettingsPath(path) ? path : HOME_PATH;
  } catch {
    // Refused storage holds nothing.
    return HOME_PATH;
  }
}
