export function buildMessage(text: string, quote: string | undefined): string {
  if (quote === undefined) return text;
  return `${quote.replace(/^/gm, '> ')}\n\n${text}`;
}

/** What stays in the composer once `sent` has gone: whatever the person wrote while it was on its way. */
export function removeSentText(current: string, sent: string): string {
  return current.startsWith(sent) ? current.slice(sent.length).trimStart() : current;
}
