import highlighter from 'highlight.js/lib/common';
import dockerfile from 'highlight.js/lib/languages/dockerfile';
import dos from 'highlight.js/lib/languages/dos';
import nginx from 'highlight.js/lib/languages/nginx';
import powershell from 'highlight.js/lib/languages/powershell';
import type { OrderOf } from './order.ts';

// Agents write them daily, and the common ones don't include them.
for (const [name, language] of Object.entries({ dockerfile, dos, nginx, powershell })) {
  highlighter.registerLanguage(name, language);
}

/** Markup in which the code is escaped; nothing for a language that is not known. */
export function highlightCode({ source, language }: OrderOf<'code'>): string | undefined {
  return highlighter.getLanguage(language) && highlighter.highlight(source, { language }).value;
}
