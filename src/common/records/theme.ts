export type ThemeAppearance = 'light' | 'dark';

/** CSS values by token name. */
export type ThemeTokenMap = Record<string, string>;

/** One map for every appearance, or maps split by appearance. */
export type ThemeTokens = ThemeTokenMap | Partial<Record<'root' | ThemeAppearance, ThemeTokenMap>>;

export interface ThemeRecord {
  id: string;
  appearance: ThemeAppearance;
  tokens?: ThemeTokens;
  css?: string;
  name?: string;
  /** The picture on the theme's card. */
  cover?: string;
  builtin?: boolean;
  created_at?: number;
  updated_at?: number;
}
