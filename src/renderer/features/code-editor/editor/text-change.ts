const BYTE_ORDER_MARK = '\uFEFF';

/** The editor knows only lines, and would show a byte order mark as a character. The file must get all of it back. */
export function takeApart(text: string): { mark: string; lines: string; breaks: readonly string[] } {
  const mark = text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  const lines = text.slice(mark.length).replace(/\r\n?/g, '\n');
  const breaks: string[] = text.match(/\r\n?|\n/g) ?? [];
  return { mark, lines, breaks: [...breaks, breaks.at(-1) ?? '\n'] };
}

/** The one replacement that turns `before` into `after`. What lies outside keeps cursor, folds and scroll position. */
export function findReplacement(before: string, after: string): { from: number; to: number; insert: string } {
  const shorter = Math.min(before.length, after.length);
  let from = 0;
  while (from < shorter && before[from] === after[from]) from++;
  let tail = 0;
  while (tail < shorter - from && before[before.length - 1 - tail] === after[after.length - 1 - tail]) tail++;
  return { from, to: before.length - tail, insert: after.slice(from, after.length - tail) };
}
