import highlighter from 'highlight.js/lib/common';

/** Markup in which the code is escaped; nothing for a language that is not known. */
export function highlightCode(code: string, language: string): string | undefined {
  return highlighter.getLanguage(language) ? highlighter.highlight(code, { language }).value : undefined;
}
