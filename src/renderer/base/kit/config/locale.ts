import type { ConfigProviderProps } from 'antd';
import english from 'antd/es/locale/en_US';
import useSWRImmutable from 'swr/immutable';
import { normalizeLanguageCode, type SupportedLanguage } from '../../../../common/language.ts';

type KitLocale = NonNullable<ConfigProviderProps['locale']>;

/** A language without an entry has the kit's English texts. */
const UI_KIT_LOCALES: Partial<Record<SupportedLanguage, () => Promise<{ default: KitLocale }>>> = {
  'zh-CN': () => import('antd/es/locale/zh_CN'),
  'zh-TW': () => import('antd/es/locale/zh_TW'),
  'ja-JP': () => import('antd/es/locale/ja_JP'),
  'ko-KR': () => import('antd/es/locale/ko_KR'),
  'tr-TR': () => import('antd/es/locale/tr_TR'),
  'ru-RU': () => import('antd/es/locale/ru_RU'),
  'pt-BR': () => import('antd/es/locale/pt_BR'),
  'de-DE': () => import('antd/es/locale/de_DE'),
  'es-ES': () => import('antd/es/locale/es_ES'),
  'fr-FR': () => import('antd/es/locale/fr_FR'),
};

export function useKitLocale(language: string): KitLocale {
  const load = UI_KIT_LOCALES[normalizeLanguageCode(language)];
  const { data } = useSWRImmutable(load && ['kit-locale', language], async () => ({
    ...english,
    ...(await load?.())?.default,
  }));
  return data ?? english;
}
