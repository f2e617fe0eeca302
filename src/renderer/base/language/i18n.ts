import { createInstance } from 'i18next';
import { initReactI18next } from 'react-i18next';
import {
  DEFAULT_LANGUAGE,
  type LocaleTable,
  mergeWithFallback,
  type SupportedLanguage,
} from '../../../common/language.ts';
import fallbackTranslation from '../../../locales/en-US.json' with { type: 'json' };

/** The window's lookup. Views use `useTranslation`; rules outside React use `i18n.t`, which works from the start. */
export const i18n = createInstance().use(initReactI18next);

i18n
  .init({
    resources: { [DEFAULT_LANGUAGE]: { translation: fallbackTranslation } },
    lng: DEFAULT_LANGUAGE,
    fallbackLng: DEFAULT_LANGUAGE,
    load: 'currentOnly',
    initAsync: false,
    // Keys are built from error codes and tool names too, which may hold a colon.
    nsSeparator: false,
    interpolation: { escapeValue: false },
  })
  .catch((error: unknown) => console.error('Failed to initialize i18n:', error));

/** Fetches a language's table and fills its gaps from English. `i18n` keeps the result. */
export async function buildTranslation(language: SupportedLanguage): Promise<LocaleTable> {
  const tables = import.meta.glob<LocaleTable>(['../../../locales/*.json', '!**/en-US.json'], { import: 'default' });
  const load = tables[`../../../locales/${language}.json`];
  return load ? mergeWithFallback(fallbackTranslation, await load()) : fallbackTranslation;
}
