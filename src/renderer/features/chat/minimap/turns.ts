/*
 * Builds the turns of a conversation from its rows and searches them. buildMinimapItems makes one
 * pass in row order, and filterMinimapItems narrows its result by text or turn number. The keyword
 * should go through normalizeKeyword first, because turn numbers are compared with it as it
 * stands. buildKeywordSnippet then shortens a text around the match for display.
 */
import type { ChatMessage } from '../../../../common/records/message.ts';
import { collapseWhitespace, toKeywordPattern, truncateWithEllipsis } from '../../../base/values/text.ts';
import { withoutMarkerBlocks } from '../../../state/messages/marker-blocks.ts';
import { isTextMessage } from '../../../state/messages/rows.ts';

const MINIMAP_TEXT_MAX_CHARS = 92;
const MIN_LEAD_CHARS = 8;
const CHINESE_DIGITS = ['', ...'一二三四五六七八九'];

/** A message of the user and all that the agent answered, each on one line. */
export interface MinimapItem {
  /** From 1. */
  index: number;
  questionRaw: string;
  answerRaw: string;
  messageId: string;
  msgId?: string;
}

export function buildMinimapItems(rows: readonly ChatMessage[]): MinimapItem[] {
  const items: MinimapItem[] = [];
  for (const { id, msg_id, position, content } of rows.filter(isTextMessage)) {
    // The last turn stays open for answers until the next question is added.
    const open = items.at(-1);
    if (position === 'right') {
      // A message of files alone is known by their names.
      const questionRaw = collapseWhitespace(
        withoutMarkerBlocks(content.content) || content.content.replace(/\[\[.*?]]/g, ''),
      );
      // A question without any text opens no turn, so the numbers have no gaps and the answers
      // after it join the turn before.
      if (questionRaw)
        items.push({ index: items.length + 1, questionRaw, answerRaw: '', messageId: id, msgId: msg_id });
    } else if (position === 'left' && open) {
      // Empty parts are filtered out before joining, so a first answer gets no leading space and a
      // blank one changes nothing.
      open.answerRaw = [open.answerRaw, collapseWhitespace(content.content)].filter(Boolean).join(' ');
    }
  }
  return items;
}

export function normalizeKeyword(typed: string): string {
  return collapseWhitespace(typed).toLowerCase();
}

export function filterMinimapItems(items: readonly MinimapItem[], keyword: string): readonly MinimapItem[] {
  const pattern = toKeywordPattern(keyword);
  if (!pattern) return items;
  return items.filter(
    ({ index, questionRaw, answerRaw }) =>
      pattern.test(questionRaw) || pattern.test(answerRaw) || matchesTurnNumber(index, keyword),
  );
}

/**
 * Part of a name is enough: '3' finds #3 and #13. The empty keyword is ruled out first, since
 * every string includes it.
 */
export function matchesTurnNumber(index: number, keyword: string): boolean {
  return (
    keyword !== '' &&
    [`#${index}`, `第${index}`, `第${toChineseNumeral(index)}`].some((alias) => alias.includes(keyword))
  );
}

/** One line of the text, around the first place where the keyword occurs. */
export function buildKeywordSnippet(text: string, keyword: string, maxLength = MINIMAP_TEXT_MAX_CHARS): string {
  const match = toKeywordPattern(keyword)?.exec(text);
  if (!match) return truncateWithEllipsis(text, maxLength);
  // Half of the remaining room goes before the match, but at least 8 characters, even when the
  // keyword nearly fills the snippet: one of 90 characters then shows its first 84.
  const lead = Math.max(MIN_LEAD_CHARS, Math.floor((maxLength - keyword.length) / 2));
  // The end is fixed first and the start is counted back from it, so a match near the end of the
  // text still gets a full-length snippet.
  const end = Math.min(text.length, Math.max(0, match.index - lead) + maxLength);
  const start = Math.max(0, end - maxLength);
  return `${start > 0 ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`;
}

/**
 * Ten has no digit before it, so 11 is 十一 while 21 is 二十一. From 100 on the plain digits are used.
 */
function toChineseNumeral(number: number): string {
  if (number >= 100) return String(number);
  const tens = Math.floor(number / 10);
  return `${tens > 1 ? CHINESE_DIGITS[tens] : ''}${tens > 0 ? '十' : ''}${CHINESE_DIGITS[number % 10]}`;
}
