import { isRecord } from './values.ts';

export const SUPPORTED_LANGUAGES = [
  'zh-CN',
  'en-US',
  'ja-JP',
  'zh-TW',
  'ko-KR',
  'tr-TR',
  'ru-RU',
  'uk-UA',
  'pt-BR',
  'de-DE',
  'es-ES',
  'fr-FR',
  'fa-IR',
] as const;
export type SupportedLanguage = (typeof SUPPORTED_LANGUAGES)[number];
export const DEFAULT_LANGUAGE = 'en-US' satisfies SupportedLanguage;

export type LocaleTable = Record<string, unknown>;

/** The part of an i18next instance that switching needs. */
export interface TranslationRuntime {
  hasResourceBundle(language: string, namespace: string): boolean;
  addResourceBundle(
    language: string,
    namespace: string,
    table: LocaleTable,
    deep: boolean,
    overwrite: boolean,
  ): unknown;
  changeLanguage(language: string): Promise<unknown>;
}

/** The supported locale that serves any language tag best. */
export function normalizeLanguageCode(tag: string): SupportedLanguage {
  const dashed = tag.replaceAll('_', '-');
  const exact = SUPPORTED_LANGUAGES.find((language) => language === dashed);
  if (exact) return exact;

  const lower = dashed.toLowerCase();
  if (lower.startsWith('zh')) return /\bhant\b|-(hk|mo)\b/.test(lower) ? 'zh-TW' : 'zh-CN';
  const [base] = lower.split('-');
  return SUPPORTED_LANGUAGES.find((language) => language.startsWith(`${base}-`)) ?? DEFAULT_LANGUAGE;
}

/** A new table with the locale's texts, and the fallback's wherever the locale has none. */
export function mergeWithFallback(fallback: LocaleTable, table: LocaleTable): LocaleTable {
  const merged = { ...fallback };
  for (const [key, value] of Object.entries(table)) {
    const fallbackValue = fallback[key];
    merged[key] = isRecord(fallbackValue) && isRecord(value) ? mergeWithFallback(fallbackValue, value) : value;
  }
  return merged;
}

/** Loads the tag's locale unless the runtime has it already, then switches to it. */
export async function ensureAndSwitch(
  runtime: TranslationRuntime,
  tag: string,
  load: (language: SupportedLanguage) => LocaleTable | Promise<LocaleTable>,
): Promise<void> {
  const language = normalizeLanguageCode(tag);
  if (!runtime.hasResourceBundle(language, 'translation')) {
    runtime.addResourceBundle(language, 'translation', await load(language), true, true);
  }
  await runtime.changeLanguage(language);
}
