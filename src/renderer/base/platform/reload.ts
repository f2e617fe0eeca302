import { isRecord, parseJson } from '../../../common/values.ts';

/**
 * Hands the texts that are being written to the next page when this one loads anew, as it must after an update of its
 * server. Answers those that the last page has left. They go with the tab, and with a sign-out.
 */
export function keepTextsOverReload(key: string, getTexts: () => Record<string, string>): Record<string, string> {
  try {
    const left = parseJson(sessionStorage.getItem(key) ?? '');
    sessionStorage.removeItem(key);
    addEventListener('pagehide', () => {
      const texts = Object.entries(getTexts()).filter(([, text]) => text);
      if (texts.length > 0) sessionStorage.setItem(key, JSON.stringify(Object.fromEntries(texts)));
    });
    return Object.fromEntries(
      Object.entries(isRecord(left) ? left : {}).flatMap(([name, text]) =>
        typeof text === 'string' ? [[name, text]] : [],
      ),
    );
  } catch {
    // Refused storage holds nothing.
    return {};
  }
}
