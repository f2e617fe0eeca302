import { createInstance } from 'i18next';
import { initReactI18next } from 'react-i18next';
import {
  DEFAULT_LANGUAGE,
  type LocaleTable,
  mergeWithFallback,
  type SupportedLanguage,
} from '../../../common/language.ts';
import fallbackTranslation from '../../../locales/en-US.json' with { type: 'json' };
import { isRtlLanguage } from './direction.ts';

/** Where a path with more than one name begins: a command such as "/cron" must stay one. */
const PATH_START = /(?<=[\s«"“(])(?=[/~]+[^\s/]+\/)/gu;

/**
 * Where the text itself decides, as it must where messages from elsewhere may stand too, a Persian sentence that begins
 * with a Latin name would run from left to right. Within it, the first slash of a path would stand behind the path. Of a
 * sentence that the Persian table has in English, a number at its beginning and the full stop would change sides.
 */
const sentenceDirection = {
  type: 'postProcessor' as const,
  name: 'sentenceDirection',
  process(text: string) {
    if (!isRtlLanguage(i18n.language)) return text;
    if (/\p{Script=Arabic}/u.test(text)) {
      // Longer texts are written for agents, which would take the mark for a part of the path.
      const marked = text.includes('\n') ? text : text.replace(PATH_START, '\u200E');
      return /^\p{Script=Latin}/u.test(text) ? `\u200F${marked}` : marked;
    }
    return /\p{L}\s|\s\p{L}/u.test(text) && /^\P{L}|[^\p{L}\p{N}]$/u.test(text) ? `\u200E${text}\u200E` : text;
  },
};

/** The window's lookup. Views use `useTranslation`; rules outside React use `i18n.t`, which works from the start. */
export const i18n = createInstance().use(initReactI18next).use(sentenceDirection);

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
    postProcess: sentenceDirection.name,
  })
  .catch((error: unknown) => console.error('Failed to initialize i18n:', error));

/** Fetches a language's table and fills its gaps from English. `i18n` keeps the result. */
export async function buildTranslation(language: SupportedLanguage): Promise<LocaleTable> {
  const tables = import.meta.glob<LocaleTable>(['../../../locales/*.json', '!**/en-US.json'], { import: 'default' });
  const load = tables[`../../../locales/${language}.json`];
  return load ? mergeWithFallback(fallbackTranslation, await load()) : fallbackTranslation;
}
