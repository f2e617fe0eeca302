import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { configService } from '../../../common/backend-client/config-service.ts';
import type { ThemeRecord } from '../../../common/records/theme.ts';
import { isRecord } from '../../../common/values.ts';
import { isSignedOut } from '../auth/session.ts';
import { writeStored } from '../platform/local-storage.ts';
import { isDesktopApp } from '../platform/platform.ts';
import { createStore } from '../react/store.ts';
import { getDocumentTheme } from './document-theme.ts';
import {
  applyTheme,
  BUILTIN_THEMES,
  onColorSchemeChange,
  prefersDarkScheme,
  resolveActiveTheme,
  THEME_LIGHT,
  THEME_SYSTEM,
} from './engine.ts';

export const ACTIVE_THEME_KEY = 'theme.activeId';
export const USER_THEMES_KEY = 'theme.userThemes';
/** The scripts in index.html read it, to paint in the right appearance before any other code runs. */
const THEME_APPEARANCE_KEY = '__kestui_theme';

/** Empty until the start-up theme is known. `activeId` is what the user chose, which may be "system". */
export const activeThemeStore = createStore<{ activeTheme?: ThemeRecord; activeId?: string }>({});

let extensionThemes: ThemeRecord[] = [];

/** Applies the stored theme when the client settings arrive, however late that is. */
export function initThemeAtBoot(): void {
  configService.onLoaded(() => {
    const id = getActiveThemeId();
    if (id === THEME_SYSTEM || resolveTheme(id).id === id) return applyStoredTheme();
    void loadExtensionThemes()
      .catch((error: unknown) => console.error('Failed to load the themes of extensions:', error))
      .then(applyStoredTheme);
  });
  configService.whenReady().catch((error: unknown) => {
    console.error('init theme failed', error);
    // The start-up screens and the sign-in page keep the appearance that the page was first painted in.
    const theme = resolveTheme(getDocumentTheme());
    applyTheme(theme);
    activeThemeStore.set({ activeTheme: theme, activeId: theme.id });
  });
}

/** From then on their ids can be activated. */
export async function loadExtensionThemes(): Promise<ThemeRecord[]> {
  extensionThemes = (await ipcBridge.extensions.getThemes.invoke()).filter(isThemeRecord);
  return extensionThemes;
}

export function getActiveThemeId(): string {
  return readStoredId() ?? THEME_LIGHT;
}

export function readUserThemes(): ThemeRecord[] {
  return toUserThemes(configService.get(USER_THEMES_KEY));
}

export function toUserThemes(stored: unknown): ThemeRecord[] {
  return Array.isArray(stored) ? stored.filter(isThemeRecord) : [];
}

/** Shows the theme at once, then stores the id and tells the other windows. */
export async function selectTheme(id: string): Promise<void> {
  if (isSignedOut()) return configService.setLocal(ACTIVE_THEME_KEY, id);
  await configService.set(ACTIVE_THEME_KEY, id);
  await broadcastActiveTheme(resolveTheme(id));
}

/** Follows the choice made here, in other windows and on other devices, and the system's colour scheme. */
export function watchActiveTheme(): () => void {
  // A new choice can arrive before the list that holds it, and the chosen theme itself be edited elsewhere.
  const stops = [ACTIVE_THEME_KEY, USER_THEMES_KEY].map((key) => configService.subscribe(key, showStoredTheme));
  const stopRelay = ipcBridge.theme.changed.on((theme) => {
    applyTheme(theme);
    const { activeTheme } = activeThemeStore.get();
    publish(activeTheme?.id === theme.id ? activeTheme : theme, readStoredId() ?? theme.id);
  });
  const stopSystem = watchSystemTheme();
  return () => {
    for (const stop of stops) stop();
    stopRelay();
    stopSystem();
  };
}

function showStoredTheme(): ThemeRecord {
  const id = getActiveThemeId();
  const theme = resolveTheme(id);
  applyTheme(theme);
  publish(theme, id);
  return theme;
}

function applyStoredTheme(): void {
  broadcastActiveTheme(showStoredTheme()).catch(() => {
    // This window has its theme; the others load theirs from the same settings.
  });
}

function watchSystemTheme(): () => void {
  return onColorSchemeChange(() => {
    if (getActiveThemeId() !== THEME_SYSTEM) return;
    selectTheme(THEME_SYSTEM).catch((error: unknown) => console.error('re-apply system theme failed', error));
  });
}

async function broadcastActiveTheme(theme: ThemeRecord): Promise<void> {
  if (isDesktopApp()) await ipcBridge.theme.setActive.invoke(theme);
}

function resolveTheme(id: string): ThemeRecord {
  return resolveActiveTheme(id, [...BUILTIN_THEMES, ...readUserThemes(), ...extensionThemes], prefersDarkScheme());
}

function publish(activeTheme: ThemeRecord, activeId: string): void {
  activeThemeStore.set({ activeTheme, activeId });
  writeStored(THEME_APPEARANCE_KEY, activeTheme.appearance);
}

function readStoredId(): string | undefined {
  const id = configService.get(ACTIVE_THEME_KEY);
  return typeof id === 'string' && id ? id : undefined;
}

function isThemeRecord(value: unknown): value is ThemeRecord {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    (value.appearance === 'light' || value.appearance === 'dark') &&
    typeof (value.css ?? '') === 'string'
  );
}
