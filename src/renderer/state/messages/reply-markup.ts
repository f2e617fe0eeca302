import { withoutThinkBlocks } from '../../../common/think-blocks.ts';

const THINK_TAG = /<\s*\/?\s*think(?:ing)?\s*>/gi;
/** The end of a thought whose opening tag was lost. */
const THOUGHT_TAIL = /^.*?<\s*\/\s*think(?:ing)?\s*>/is;

export function hasThinkTags(text: string): boolean {
  return text.search(THINK_TAG) >= 0;
}

export function stripThinkTags(text: string): string {
  if (!hasThinkTags(text)) return text;
  return collapseBlankLines(withoutThinkBlocks(text).replace(THOUGHT_TAIL, '').replace(THINK_TAG, ''));
}

export function stripSkillSuggest(text: string): string {
  if (!/\[SKILL_SUGGEST\]/i.test(text)) return text;
  return collapseBlankLines(text.replace(/\[SKILL_SUGGEST\].*?\[\/SKILL_SUGGEST\]/gis, '')).trim();
}

/** An agent's text without the markup that is not meant for the reader. */
export function cleanReplyText(text: string): string {
  return stripSkillSuggest(stripThinkTags(text));
}

function collapseBlankLines(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n');
}
