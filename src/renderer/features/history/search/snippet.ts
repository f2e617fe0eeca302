import { clamp } from '../../../base/values/clamp.ts';
import { collapseWhitespace, toKeywordPattern } from '../../../base/values/text.ts';

const SNIPPET_MAX_CHARS = 110;
const SNIPPET_CONTEXT_BEFORE = 34;
const SNIPPET_CONTEXT_AFTER = 58;

/** One line of a message, around the first place where the keyword occurs. */
export function buildSearchSnippet(message: string, keyword: string, maxLength = SNIPPET_MAX_CHARS): string {
  const text = collapseWhitespace(message);
  const match = toKeywordPattern(keyword)?.exec(text);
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

/** The backend sends a cut piece on one line, which no parser could read, so the commonest marks are taken out. */
export function withoutMarkdown(text: string): string {
  return text
    .replace(/!?\[([^\]]*)]\([^)]*\)/g, '$1')
    .replace(/```\w*|`|\*\*|~~|\|(\s*:?-{3,}:?\s*\|)+/g, '')
    .replace(/(?<=^|\s)#{1,6}\s|(?<=^|\s)- \[[ x]] /g, '')
    .replace(/(?<=^|\s)([*_])(\S(?:[^*_]*\S)?)\1(?=$|[\s.,:;!?])/g, '$2');
}
