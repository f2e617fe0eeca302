import type { DomSnippet } from '../../../state/preview-tabs/tab.ts';

export function buildMessage(text: string, quote: string | undefined, snippets: readonly DomSnippet[] = []): string {
  const quoted = quote === undefined ? [] : [quote.replace(/^/gm, '> ')];
  const picked = snippets.map(({ tag, html }) => `---\nDOM Snippet (${tag}):\n\`\`\`html\n${html}\n\`\`\``);
  return [...quoted, text, ...picked].join('\n\n');
}
