import type { DomSnippet } from '../../../state/preview-tabs/tab.ts';

export function buildMessage(text: string, quote: string | undefined, snippets: readonly DomSnippet[] = []): string {
  const quoted = quote === undefined ? [] : [quote.replace(/^/gm, '> ')];
  const picked = snippets.map(({ tag, html }) => `---\nDOM Snippet (${tag}):\n\`\`\`html\n${html}\n\`\`\``);
  return [...quoted, text, ...picked].join('\n\n');
}

/** What stays in the composer once `sent` has gone: whatever the person wrote while it was on its way. */
export function removeSentText(current: string, sent: string): string {
  return current.startsWith(sent) ? current.slice(sent.length).trimStart() : current;
}
