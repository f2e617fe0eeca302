import type { SupportedLanguage } from '../../../common/language.ts';

/** Each in its own words, so that it can be found from any other. */
export const LANGUAGE_NAMES: Record<SupportedLanguage, string> = {
  'zh-CN': '简体中文',
  'zh-TW': '繁體中文',
  'ja-JP': '日本語',
  'ko-KR': '한국어',
  'tr-TR': 'Türkçe',
  'ru-RU': 'Русский',
  'uk-UA': 'Українська',
  'pt-BR': 'Português (BR)',
  'de-DE': 'Deutsch',
  'es-ES': 'Español',
  'fr-FR': 'Français',
  'fa-IR': 'فارسی',
  'en-US': 'English',
};
