/*
 * Takes thinking blocks and skill suggestions out of an agent's text, each only where its marker
 * occurs, so text without markup comes back unchanged.
 */
import { withoutThoughts } from '../../../common/think-blocks.ts';

export function hasThinkTags(text: string): boolean {
  return /<\s*\/?\s*think(?:ing)?\s*>/i.test(text);
}

export function stripThinkTags(text: string): string {
  if (!hasThinkTags(text)) return text;
  return collapseBlankLines(withoutThoughts(text));
}

export function stripSkillSuggest(text: string): string {
  if (!/\[SKILL_SUGGEST\]/i.test(text)) return text;
  // The lazy match ends at the first closing tag, so text between two suggestions survives. An
  // opening tag with no closing one after it stays.
  return collapseBlankLines(text.replace(/\[SKILL_SUGGEST\].*?\[\/SKILL_SUGGEST\]/gis, '')).trim();
}

/** An agent's text without the markup that is not meant for the reader. */
export function cleanReplyText(text: string): string {
  return stripSkillSuggest(stripThinkTags(text));
}

function collapseBlankLines(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n');
}
