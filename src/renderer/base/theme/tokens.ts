import type { ThemeRecord } from '../../../common/records/theme.ts';
import { isRecord } from '../../../common/values.ts';

function token(key: string, group: string, meaning: string, scope = 'appearance-scoped') {
  return { key, group, meaning, scope };
}

/** The variables that a theme may set. Their defaults are in colors.css. */
export const THEME_TOKEN_CATALOGUE = [
  token('--bg-base', 'background', 'main background of the application'),
  token('--bg-1', 'background', 'second background level'),
  token('--bg-2', 'background', 'third background level'),
  token('--bg-3', 'background', 'background of borders and dividers'),
  token('--bg-6', 'background', 'fill of disabled or secondary icons'),
  token('--bg-hover', 'background', 'background under the pointer'),
  token('--bg-active', 'background', 'background of an active or pressed item'),
  token('--text-primary', 'text', 'main text'),
  token('--text-secondary', 'text', 'secondary text'),
  token('--text-disabled', 'text', 'disabled text'),
  token('--text-white', 'text', 'text that is always white', 'appearance-invariant'),
  token('--border-base', 'border', 'standard border'),
  token('--border-light', 'border', 'light border'),
  token('--border-special', 'border', 'border for special cases'),
  token('--primary', 'semantic', 'primary or accent colour'),
  token('--success', 'semantic', 'success colour'),
  token('--warning', 'semantic', 'warning colour'),
  token('--danger', 'semantic', 'danger or error colour'),
  token('--info', 'semantic', 'information colour'),
  token('--brand', 'brand', 'brand colour'),
  token('--brand-light', 'brand', 'light background in the brand colour'),
  token('--brand-hover', 'brand', 'brand colour under the pointer'),
  token('--message-user-bg', 'component', "background of the user's message bubble"),
  token('--message-tips-bg', 'component', 'background of tip messages'),
  token('--workspace-btn-bg', 'component', 'background of the workspace button'),
  token('--thought-gradient', 'component', 'background gradient of the thinking panel'),
  token('--fill', 'special', 'generic fill'),
  token('--fill-0', 'special', 'fill level 0 (translucent look in dark)'),
  token('--dialog-fill-0', 'special', 'fill of dialogs'),
  token('--inverse', 'special', 'inverse colour, always white', 'appearance-invariant'),
];

const SELECTORS = { root: ':root', light: ":root[data-theme='light']", dark: ":root[data-theme='dark']" };

export function isThemeTokenKey(key: string): boolean {
  return THEME_TOKEN_CATALOGUE.some((entry) => entry.key === key);
}

export function buildThemeTokenCss(tokens: ThemeRecord['tokens']): string | undefined {
  if (!isRecord(tokens)) return undefined;
  const isSplit = Object.keys(SELECTORS).some((part) => part in tokens);
  const parts: Record<string, unknown> = isSplit ? tokens : { root: tokens };
  const blocks = Object.entries(SELECTORS).flatMap(([part, selector]) => buildBlock(selector, parts[part]) ?? []);
  return blocks.join('\n') || undefined;
}

function buildBlock(selector: string, values: unknown): string | undefined {
  if (!isRecord(values)) return undefined;
  const lines = Object.entries(values)
    .filter(([key]) => isThemeTokenKey(key))
    .map(([key, value]) => `  ${key}: ${value};`);
  return lines.length > 0 ? `${selector} {\n${lines.join('\n')}\n}` : undefined;
}
