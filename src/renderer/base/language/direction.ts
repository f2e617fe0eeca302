import { normalizeLanguageCode, type SupportedLanguage } from '../../../common/language.ts';

const RTL_LANGUAGES: readonly SupportedLanguage[] = ['fa-IR'];

export function isRtlLanguage(code: string | undefined): boolean {
  return RTL_LANGUAGES.includes(normalizeLanguageCode(code ?? ''));
}

export function getTextDirection(code: string | undefined): 'rtl' | 'ltr' {
  return isRtlLanguage(code) ? 'rtl' : 'ltr';
}

export function applyDocumentLanguage(code: string | undefined): void {
  document.documentElement.dir = getTextDirection(code);
  if (code) document.documentElement.lang = normalizeLanguageCode(code);
}
