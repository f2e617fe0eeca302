import { withoutThinkBlocks } from '../../../../common/think-blocks.ts';

/** The line that begins or ends a block of code, up to this length. */
const FENCE = /^[ \t]*(`{3,9})(\w{0,20})[^`\n]*$/gm;
const FENCE_ROOM = 10;
const END_OF_BLOCK = /^\s*`{3,9}[ \t]*(\n|$)/;

interface TextLimits {
  maxTextLength: number;
  hasMarkup?: boolean;
}

export function withoutThinking(reply: string): string {
  return withoutThinkBlocks(reply).trim();
}

/** Shows a text as it is where signs in it would otherwise be taken as markup. */
export function toCodeBlock(text: string): string {
  // Unseen, the sign between them keeps the text from ending its own block.
  return `\`\`\`\n${text.replace(/`(?=`)/g, '`\u200b')}\n\`\`\``;
}

/**
 * Cuts at a paragraph, a line or a word where there is one in the second half, and never inside a character. A block of
 * code goes on as one in the next part.
 */
export function cutText(text: string, { maxTextLength, hasMarkup }: TextLimits): string[] {
  const parts: string[] = [];
  let rest = text;
  while (rest.length > maxTextLength) {
    const maxLength = hasMarkup ? maxTextLength - FENCE_ROOM : maxTextLength;
    const head = rest.slice(0, maxLength).replace(/\p{Surrogate}$/u, '');
    const gap = ['\n\n', '\n', ' '].find((each) => head.lastIndexOf(each) > maxLength / 2);
    const end = gap ? head.lastIndexOf(gap) : head.length;
    const part = rest.slice(0, end);
    const fence = hasMarkup ? findOpenFence(part) : undefined;
    rest = rest.slice(end + (gap?.length ?? 0));
    parts.push(fence ? `${part}\n${fence.marks}` : part);
    if (fence)
      rest = END_OF_BLOCK.test(rest) ? rest.replace(END_OF_BLOCK, '') : `${fence.marks}${fence.language}\n${rest}`;
  }
  return [...parts, rest].filter((part) => part.trim() !== '');
}

function findOpenFence(text: string): { marks: string; language: string } | undefined {
  let open: { marks: string; language: string } | undefined;
  for (const [, marks = '', language = ''] of text.matchAll(FENCE)) {
    if (!open) open = { marks, language };
    else if (marks.length >= open.marks.length && language === '') open = undefined;
  }
  return open;
}
