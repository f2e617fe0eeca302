import { DEFAULT_LANGUAGE, normalizeLanguageCode, type SupportedLanguage } from '../../../common/language.ts';
import { readStored, writeStored } from '../platform/local-storage.ts';
import { isDesktopApp } from '../platform/platform.ts';

const STORED_LANGUAGE_KEY = 'i18nextLng';

/** The first candidate that says anything, as a supported language. */
export function resolveLanguage(...candidates: unknown[]): SupportedLanguage {
  const chosen = candidates.find(isFilled);
  return chosen ? normalizeLanguageCode(chosen.trim()) : DEFAULT_LANGUAGE;
}

/** The best guess before the client settings are known. */
export function detectStartupLanguage(): SupportedLanguage {
  const [stored, initial] = [readStored(STORED_LANGUAGE_KEY), globalThis.__initialLanguage];
  const preferred = isDesktopApp() ? navigator.language : undefined;
  return globalThis.__backendStartupFailed
    ? resolveLanguage(initial, stored, preferred)
    : resolveLanguage(stored, initial, preferred);
}

/** The language once the client settings are known. */
export function resolveSettledLanguage(setting: unknown): SupportedLanguage {
  return resolveLanguage(setting, globalThis.__initialLanguage, readStored(STORED_LANGUAGE_KEY), navigator.language);
}

export function rememberLanguage(language: SupportedLanguage): void {
  writeStored(STORED_LANGUAGE_KEY, language);
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
