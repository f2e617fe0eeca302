import { createContext, type ReactNode, use, useEffect } from 'react';
import { useStore } from '../react/store.ts';
import { activeThemeStore, selectTheme, watchActiveTheme } from './active-theme.ts';
import { THEME_DARK, THEME_LIGHT } from './engine.ts';
import { fontFamilies, fontSizes, fontWeights } from './fonts.ts';
import { fontScaleStore, setFontScale, watchFontScale } from './zoom.ts';

const ThemeContext = createContext<ReturnType<typeof useLookSettings> | undefined>(undefined);

export function ThemeProvider({ children }: { children: ReactNode }) {
  useEffect(watchActiveTheme, []);
  useEffect(watchFontScale, []);
  return <ThemeContext value={useLookSettings()}>{children}</ThemeContext>;
}

/** The user's theme, zoom and fonts, with their setters. */
export function useThemeContext() {
  const value = use(ThemeContext);
  if (!value) throw new Error('useThemeContext must be used within ThemeProvider');
  return value;
}

function useLookSettings() {
  const { activeTheme, activeId } = useStore(activeThemeStore);
  return {
    theme: activeTheme?.appearance ?? 'light',
    setTheme,
    activeTheme,
    activeId,
    selectTheme,
    fontScale: useStore(fontScaleStore),
    setFontScale,
    fontSizes: useStore(fontSizes),
    setFontSize: fontSizes.set,
    fontFamilies: useStore(fontFamilies),
    setFontFamily: fontFamilies.set,
    fontWeights: useStore(fontWeights),
    setFontWeight: fontWeights.set,
  };
}

function setTheme(mode: string): Promise<void> {
  return selectTheme(mode === 'dark' ? THEME_DARK : THEME_LIGHT);
}
