import { withoutThinkBlocks } from '../../../../common/think-blocks.ts';

export function withoutThinking(reply: string): string {
  return withoutThinkBlocks(reply).trim();
}

/** Cuts at a paragraph, a line or a word where there is one in the second half, and never inside a character. */
export function cutText(text: string, maxLength: number): string[] {
  const parts: string[] = [];
  let rest = text;
  while (rest.length > maxLength) {
    const head = rest.slice(0, maxLength).replace(/\p{Surrogate}$/u, '');
    const gap = ['\n\n', '\n', ' '].find((each) => head.lastIndexOf(each) > maxLength / 2);
    const end = gap ? head.lastIndexOf(gap) : head.length;
    parts.push(rest.slice(0, end));
    rest = rest.slice(end + (gap?.length ?? 0));
  }
  return [...parts, rest].filter((part) => part.trim() !== '');
}
