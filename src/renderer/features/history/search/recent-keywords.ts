/*
 * Keeps the latest search keywords in local storage as a JSON list of at most eight, without
 * blanks or duplicates when read.
 */
import { readStoredTexts, writeStored } from '../../../base/platform/local-storage.ts';

const RECENT_KEYWORDS_STORAGE_KEY = 'conversation.historySearch.recentKeywords';
const RECENT_KEYWORDS_LIMIT = 8;

/** The newest first. */
export function readRecentKeywords(): string[] {
  const keywords = readStoredTexts(RECENT_KEYWORDS_STORAGE_KEY).filter((keyword) => keyword.trim());
  return [...new Set(keywords)].slice(0, RECENT_KEYWORDS_LIMIT);
}

export function rememberKeyword(keyword: string): void {
  // A Set keeps the first place of a value, so a keyword that is used again moves to the front.
  const keywords = [...new Set([keyword, ...readRecentKeywords()])];
  writeStored(RECENT_KEYWORDS_STORAGE_KEY, JSON.stringify(keywords.slice(0, RECENT_KEYWORDS_LIMIT)));
}
