import type { ThemeAppearance, ThemeRecord } from '../../../../common/records/theme.ts';
import { isThemeTokenKey } from '../../../base/theme/tokens.ts';
import { generateId } from '../../../base/values/id.ts';

export interface ThemeForm {
  name: string;
  appearance: ThemeAppearance;
  /** Without the background's rule. */
  css: string;
  /** A picture as a data address. */
  background?: string;
}

// The picture travels as the first rule of the theme's CSS, where the user's own rules can override it. The veil
// over it keeps the text readable.
const VEIL = 'color-mix(in srgb, var(--bg-base) 85%, transparent)';
const BACKGROUND_RULE = /^\/\* background-image \*\/ [^\n]*url\("([^"]+)"\)[^\n]*\n/;
const VARIABLE = /(--[\w-]+)\s*:\s*([^;}!]+)/g;

export function toThemeForm({ name = '', appearance, css = '' }: Omit<ThemeRecord, 'id'>): ThemeForm {
  return { name, appearance, css: css.replace(BACKGROUND_RULE, ''), background: BACKGROUND_RULE.exec(css)?.[1] };
}

export function toThemeRecord(form: ThemeForm, former: ThemeRecord | undefined, now = Date.now()): ThemeRecord {
  const { name, appearance, css, background } = form;
  const rule = background
    ? `/* background-image */ main { background: linear-gradient(${VEIL}, ${VEIL}), url("${background}") center / cover; }\n`
    : '';
  const fields = { name: name.trim(), appearance, css: rule + css, builtin: false, updated_at: now };
  return { id: generateId(16), created_at: now, ...former, ...fields };
}

/** The colours that a theme's CSS sets, well enough for its card. */
export function readPreviewColors(css: string): Record<string, string> {
  const variables = [...css.matchAll(VARIABLE)].map(([, key = '', value = '']) => [key, value.trim()] as const);
  return Object.fromEntries(variables.filter(([key]) => isThemeTokenKey(key)));
}
