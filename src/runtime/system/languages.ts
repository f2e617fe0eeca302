/*
 * Collects language candidates from the platform's settings or environment, then filters out
 * whatever is not a tag. The sources may therefore return scraps of command output.
 */
import { type Command, run } from './programs.ts';

/**
 * Passes en, pt-BR and zh-Hant-TW, but neither an empty string nor the locale C.
 */
const LANGUAGE_TAG = /^[a-z]{2,3}(-[A-Za-z0-9]{2,8})*$/;
const MAC_QUERY: Command = ['defaults', 'read', '-g', 'AppleLanguages'];
const WINDOWS_QUERY: Command = ['reg', 'query', 'HKCU\\Control Panel\\International\\User Profile', '/v', 'Languages'];

/** Language tags, best first; never empty. */
export async function getSystemLanguages(): Promise<string[]> {
  // A system that keeps no list still has a locale.
  const listed = await listLanguages().catch(() => []);
  const tags = listed.filter((tag) => LANGUAGE_TAG.test(tag));
  // The set keeps first occurrences in order, so preference survives.
  return tags.length > 0 ? [...new Set(tags)] : [new Intl.DateTimeFormat().resolvedOptions().locale];
}

async function listLanguages(): Promise<string[]> {
  if (process.platform === 'darwin') return (await run(MAC_QUERY)).split(/[\s",()]+/);
  // `reg` prints a backslash and a zero between the entries.
  if (process.platform === 'win32') return (await run(WINDOWS_QUERY)).split(/\s+|\\0/);
  const { LANGUAGE = '', LC_ALL, LC_MESSAGES, LANG = '' } = process.env;
  const locales = [...LANGUAGE.split(':'), LC_ALL || LC_MESSAGES || LANG];
  // Makes de_DE.UTF-8 into de-DE.
  return locales.map((locale) => locale.replace(/[.@].*/, '').replace('_', '-'));
}
