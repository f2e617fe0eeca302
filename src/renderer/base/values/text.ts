export const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;
const DIRECTION_SAMPLE_CHARS = 2_000;

export function collapseWhitespace(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

export function truncateWithEllipsis(text: string, maxLength = 92): string {
  return text.length > maxLength ? `${text.slice(0, maxLength - 1)}…` : text;
}

/** The system needs many seconds to draw a letter with thousands of accents. */
export function limitAccents(text: string): string {
  return text.replace(/(\p{M}{30})\p{M}+/gu, '$1');
}

/**
 * For `dir`. With "auto" alone the browser goes by the first letter, and sets the words of "React یک کتابخانه است" in the
 * wrong order.
 */
export function findDirection(text: string): 'rtl' | 'auto' {
  if (!RIGHT_TO_LEFT.test(text)) return 'auto';
  const words = text.slice(0, DIRECTION_SAMPLE_CHARS).match(/\S*\p{L}\S*/gu) ?? [];
  return words.filter((word) => RIGHT_TO_LEFT.test(word)).length > words.length / 2 ? 'rtl' : 'auto';
}

/**
 * Base64 that somebody pastes, or a command prints, is one word of a million letters. The system lays it out for
 * seconds, and again at each change of width. Where a language writes no blanks, its letters end a word.
 */
export function cutLongWords(text: string): string {
  return text.replace(/(?<![^\s\p{Lo}])([^\s\p{Lo}]{20000})[^\s\p{Lo}]+/gu, '$1…');
}

/** The text in pieces, of which every second one is the keyword, in any case. */
export function splitAtKeyword(text: string, keyword: string): string[] {
  const pattern = toKeywordPattern(keyword);
  return pattern ? text.split(pattern) : [text];
}

export function toKeywordPattern(keyword: string): RegExp | undefined {
  const literal = keyword.trim().replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  return literal ? new RegExp(`(${literal})`, 'i') : undefined;
}
