import type { ThemeRecord } from '../../../common/records/theme.ts';
import { watchMediaQuery } from '../platform/media-query.ts';
import { DECORATION_ELEMENT_ID, TOKENS_ELEMENT_ID } from './document-theme.ts';
import { buildThemeTokenCss } from './tokens.ts';
import { watchThemeCss } from './way-back.ts';

export const THEME_LIGHT = 'light';
export const THEME_DARK = 'dark';
/** Has no record of its own: it stands for light or dark, as the system prefers. */
export const THEME_SYSTEM = 'system';

/** Their colours are the stylesheet's defaults. */
export const BUILTIN_THEMES: readonly [ThemeRecord, ...ThemeRecord[]] = [
  { id: THEME_LIGHT, name: 'Light', appearance: 'light', builtin: true },
  { id: THEME_DARK, name: 'Dark', appearance: 'dark', builtin: true },
];

const wantedCss = new WeakMap<Document, string>();

const darkScheme = watchMediaQuery('(prefers-color-scheme: dark)');

export const prefersDarkScheme = darkScheme.get;

export function onColorSchemeChange(callback: (isDark: boolean) => void): () => void {
  return darkScheme.subscribe(() => callback(darkScheme.get()));
}

export function resolveActiveTheme(
  id: string,
  themes: readonly [ThemeRecord, ...ThemeRecord[]],
  prefersDark: boolean,
): ThemeRecord {
  const systemId = prefersDark ? THEME_DARK : THEME_LIGHT;
  const find = (wanted: string) => themes.find((theme) => theme.id === wanted);
  return find(id === THEME_SYSTEM ? systemId : id) ?? find(THEME_LIGHT) ?? themes[0];
}

export function applyTheme({ appearance, tokens, css }: ThemeRecord, page = document): void {
  page.documentElement.dataset.theme = appearance;
  const markBody = () => page.body.setAttribute('data-kit-theme', appearance);
  if (page.body) markBody();
  else page.addEventListener('DOMContentLoaded', markBody, { once: true });

  upsertStyleElement(TOKENS_ELEMENT_ID, buildThemeTokenCss(tokens), page);
  showCustomCss(css ?? '', page).catch((error: unknown) => console.error("Failed to apply the theme's CSS:", error));
}

/** Few themes have CSS of their own, so only these fetch its parser. */
async function showCustomCss(css: string, page: Document): Promise<void> {
  wantedCss.set(page, css);
  const prepared = css && (await import('./custom-css.ts')).prepareCustomCss(css);
  if (wantedCss.get(page) !== css) return;
  upsertStyleElement(DECORATION_ELEMENT_ID, prepared, page);
  if (page === document) watchThemeCss();
}

/** Puts the CSS at the end of the head; without CSS the element goes. */
export function upsertStyleElement(id: string, css: string | undefined, page = document): void {
  const existing = page.getElementById(id);
  if (css) page.head.append(Object.assign(existing ?? page.createElement('style'), { id, textContent: css }));
  else existing?.remove();
}
