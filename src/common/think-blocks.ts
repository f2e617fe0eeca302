import { CODE_PASSAGE } from './code-passages.ts';

const THOUGHT = /<\s*think(?:ing)?\s*>[\s\S]*?<\s*\/\s*think(?:ing)?\s*>/.source;
const TAG = /<\s*(?<slash>\/?)\s*think(?:ing)?\s*>/.source;
const PASSAGE = new RegExp(`(?<code>${CODE_PASSAGE.source})|${THOUGHT}|${TAG}`, 'gi');

/**
 * Some models write their reasoning into the reply, between tags, and some lose the first one. Tags in code are what the
 * reply is about.
 */
export function withoutThoughts(text: string): string {
  let [kept, end, hasBegun] = ['', 0, false];
  for (const { 0: passage, index, groups } of text.matchAll(PASSAGE)) {
    kept += text.slice(end, index) + (groups?.code ?? '');
    end = index + passage.length;
    if (!groups?.slash || hasBegun) continue;
    [kept, hasBegun] = ['', true];
  }
  return kept + text.slice(end);
}
