/** Parts of a reply that are not meant for the reader. */

const THINK_TAG = /<\s*\/?\s*think(?:ing)?\s*>/gi;
const THINK_BLOCK = /<\s*(think(?:ing)?)\s*>.*?<\s*\/\s*\1\s*>/gis;
/** The end of a thought whose opening tag was lost. */
const THOUGHT_TAIL = /^.*?<\s*\/\s*think(?:ing)?\s*>/is;
const SKILL_SUGGESTION = /\[SKILL_SUGGEST\].*?\[\/SKILL_SUGGEST\]/gis;

export function hasThinkTags(text: string): boolean {
  return text.search(THINK_TAG) >= 0;
}

export function stripThinkTags(text: string): string {
  if (!hasThinkTags(text)) return text;
  return collapseBlankLines(text.replace(THINK_BLOCK, '').replace(THOUGHT_TAIL, '').replace(THINK_TAG, ''));
}

export function stripSkillSuggest(text: string): string {
  return collapseBlankLines(text.replace(SKILL_SUGGESTION, ''));
}

function collapseBlankLines(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n');
}
