import { readFile } from 'node:fs/promises';
import { createInstance, type TFunction } from 'i18next';
import { DEFAULT_LANGUAGE, ensureAndSwitch, type LocaleTable, mergeWithFallback } from '../../../common/language.ts';

const runtime = createInstance();
await runtime.init({ lng: DEFAULT_LANGUAGE, resources: {}, interpolation: { escapeValue: false } });

/** Switches the host's own texts to the language that serves the tag best. */
export async function switchLanguage(tag: string): Promise<TFunction> {
  await ensureAndSwitch(runtime, tag, async (language) =>
    mergeWithFallback(await readTable(DEFAULT_LANGUAGE), await readTable(language)),
  );
  return runtime.t;
}

await switchLanguage(DEFAULT_LANGUAGE);

/** For who cannot wait: in the language that the host's texts were switched to last. */
export const translate: TFunction = runtime.t;
export const getTextLanguage = (): string => runtime.language;

async function readTable(language: string): Promise<LocaleTable> {
  return JSON.parse(await readFile(new URL(`../../../locales/${language}.json`, import.meta.url), 'utf8'));
}
