import type { MemoryEntry } from '../../../common/records/memory.ts';

/** A task's subject shows in its beginning; the rest may be a pasted file. */
const MAX_READ_CHARACTERS = 4000;
const COMMON_WORDS = new Set(
  `a about all an and any are as at be but by can could do for from have how i if in is it me my no not of on or our please
   should so that the this to use was we what when which why will with would you your`.split(/\s+/),
);
/** "Always" and "never" in the languages of the interface. */
const WITHOUT_EXCEPTION =
  /always|never|immer|niemals|siempre|sempre|nunca|toujours|jamais|her zaman|asla|всегда|никогда|завжди|ніколи|همیشه|هرگز|总是|總是|始终|始終|永远|永遠|常に|いつも|必ず|항상|절대/i;

let segmenter: Intl.Segmenter | undefined;

export function listWords(text: string): string[] {
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'word' });
  const segments = [...segmenter.segment(text.slice(0, MAX_READ_CHARACTERS).toLowerCase())];
  return segments.flatMap(({ segment, isWordLike }) => (isWordLike ? segment : []));
}

/** Without the words that any two sentences share. */
export function listTellingWords(text: string): string[] {
  return [...new Set(listWords(text))].filter((word) => word.length > 1 && !COMMON_WORDS.has(word));
}

/** A wish such as "Always answer in French" shares no word with the tasks that it is meant for. */
export function rankStanding(entries: readonly MemoryEntry[]): MemoryEntry[] {
  const weigh = ({ category, content }: MemoryEntry) =>
    (WITHOUT_EXCEPTION.test(content) ? 4 : 0) + (category === 'rule' ? 2 : 0) + (category === 'preference' ? 1 : 0);
  return entries.filter((entry) => weigh(entry) > 0).sort((a, b) => weigh(b) - weigh(a));
}
