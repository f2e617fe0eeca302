import { parseJson, textsOf } from '../../../common/values.ts';

/** Local storage for conveniences: a browser may refuse it or be full, and the page then goes on without. */

export function readStored(key: string): string | undefined {
  try {
    return localStorage.getItem(key) ?? undefined;
  } catch {
    // Refused storage holds nothing.
    return undefined;
  }
}

/** The texts of a stored JSON array; none when anything else is stored. */
export function readStoredTexts(key: string): string[] {
  return textsOf(parseJson(readStored(key) ?? ''));
}

/** Adds or removes one entry of a stored list as it is now: another tab of this browser may have changed the others. */
export function setStoredText(key: string, text: string, isIn: boolean): string[] {
  const others = readStoredTexts(key).filter((other) => other !== text);
  const texts = isIn ? [...others, text] : others;
  writeStored(key, JSON.stringify(texts));
  return texts;
}

export function writeStored(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // The value only isn't remembered at the next start.
  }
}

export function removeStored(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // Refused storage holds nothing.
  }
}
