import highlighter from 'highlight.js/lib/common';
import type { OrderOf } from './order.ts';

/** Markup in which the code is escaped; nothing for a language that is not known. */
export function highlightCode({ source, language }: OrderOf<'code'>): string | undefined {
  return highlighter.getLanguage(language) && highlighter.highlight(source, { language }).value;
}
