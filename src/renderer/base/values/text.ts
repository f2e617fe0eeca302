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

/** The text in pieces, of which every second one is the keyword, in any case. */
export function splitAtKeyword(text: string, keyword: string): string[] {
  const pattern = toKeywordPattern(keyword);
  return pattern ? text.split(pattern) : [text];
}

export function toKeywordPattern(keyword: string): RegExp | undefined {
  const literal = keyword.trim().replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  return literal ? new RegExp(`(${literal})`, 'i') : undefined;
}
