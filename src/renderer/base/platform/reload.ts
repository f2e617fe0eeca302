import { parseJson } from '../../../common/values.ts';

/**
 * Hands what is being written to the next page when this one loads anew, as it must after an update of its server.
 * Answers what the last page has left, which may have been of another release. It goes with the tab, and with a
 * sign-out.
 */
export function keepOverReload(key: string, getWritten: () => unknown): unknown {
  try {
    const left = parseJson(sessionStorage.getItem(key) ?? '');
    sessionStorage.removeItem(key);
    addEventListener('pagehide', () => sessionStorage.setItem(key, JSON.stringify(getWritten())));
    return left;
  } catch {
    // Refused storage holds nothing.
    return undefined;
  }
}
