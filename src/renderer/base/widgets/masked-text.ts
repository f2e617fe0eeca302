const DOT = '•';

/** What a field shows in place of a secret: a dot for each letter. */
export function maskText(secret: string): string {
  return DOT.repeat(secret.length);
}

/**
 * The secret after an edit of the text that stands for it letter by letter. All behind the caret is as it was. Answers
 * nothing when dots were put in, by Undo for one: nobody knows any more what they stood for.
 */
export function readMaskedEdit(secret: string, before: string, after: string, caret: number): string | undefined {
  const end = secret.length - (after.length - caret);
  let start = 0;
  while (start < Math.min(caret, end) && before[start] === after[start]) start++;
  const typed = after.slice(start, caret);
  return end < 0 || typed.includes(DOT) ? undefined : secret.slice(0, start) + typed + secret.slice(end);
}
