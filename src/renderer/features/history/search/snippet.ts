import { clamp } from '../../../base/values/clamp.ts';

const SNIPPET_MAX_CHARS = 110;
const SNIPPET_CONTEXT_BEFORE = 34;
const SNIPPET_CONTEXT_AFTER = 58;

/** One line of a message, around the first place where the keyword occurs. */
export function buildSearchSnippet(message: string, keyword: string, maxLength = SNIPPET_MAX_CHARS): string {
  const text = message.replace(/\s+/g, ' ').trim();
  const match = toPattern(keyword)?.exec(text);
  if (!match) return text.length <= maxLength ? text : `${text.slice(0, maxLength).trimEnd()}...`;

  let start = Math.max(0, match.index - SNIPPET_CONTEXT_BEFORE);
  let end = Math.min(text.length, match.index + match[0].length + SNIPPET_CONTEXT_AFTER);
  if (end - start > maxLength) {
    const centred = match.index - Math.floor((maxLength - match[0].length) / 2);
    start = clamp(centred, 0, text.length - maxLength);
    end = Math.min(text.length, start + maxLength);
  }
  return `${start > 0 ? '...' : ''}${text.slice(start, end).trim()}${end < text.length ? '...' : ''}`;
}

/** The text in pieces, of which every second one is the keyword. */
export function splitAtKeyword(text: string, keyword: string): string[] {
  const pattern = toPattern(keyword);
  return pattern ? text.split(pattern) : [text];
}

function toPattern(keyword: string): RegExp | undefined {
  const literal = keyword.trim().replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  return literal ? new RegExp(`(${literal})`, 'i') : undefined;
}
