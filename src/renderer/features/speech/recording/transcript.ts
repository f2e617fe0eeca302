const WITHOUT_BLANKS = /[\u3000-\u303F\u3400-\u4DBF\u4E00-\u9FFF\uFF00-\uFFEF]/;

/** Where words are written without blanks, each character counts as one. */
const WORD =
  /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]|(?:(?![\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}])[\p{L}\p{M}\p{N}'’])+/gu;

export function joinTranscriptSegments(segments: readonly string[]): string {
  return segments
    .flatMap((segment) => segment.trim() || [])
    .reduce(
      (text, next) => (!text || WITHOUT_BLANKS.test(text.slice(-1) + next[0]) ? text + next : `${text} ${next}`),
      '',
    );
}

export function appendSpeechTranscript(text: string, transcript: string): string {
  if (!transcript.trim()) return text;
  return text.trimEnd() ? `${text.trimEnd()}\n${transcript.trim()}` : transcript.trim();
}

export interface TranscriptPlace {
  /** What is shown of the dictation. */
  live: string;
  /** So many of the first words have been sent, changed or deleted. They must not come back with the next ones. */
  takenWords: number;
}

/** The words of one dictation, in a text that the person may change, or send away, while they speak. */
export function createTranscriptInsertion(left: TranscriptPlace = { live: '', takenWords: 0 }) {
  let { takenWords } = left;
  let shown: { base?: string; live: string; text?: string } | undefined = left.live ? { live: left.live } : undefined;

  function withoutLive(text: string): string {
    if (!shown) return text;
    const { base, live } = shown;
    if (base !== undefined && text === shown.text) return base;
    const start = live ? text.lastIndexOf(live) : -1;
    const [before, after] = [text.slice(0, start), text.slice(start + live.length)];
    if (start >= 0 && /^$|\n$/.test(before) && !/^[\p{L}\p{N}]/u.test(after)) return before.replace(/\n$/, '') + after;
    takenWords += listWords(live).length;
    return text;
  }

  return {
    /** Shows what has been heard so far at the text's end. */
    showLive(text: string, transcript: string): string {
      const base = withoutLive(text);
      const live = withoutFirstWords(transcript, takenWords).trim();
      shown = { base, live, text: appendSpeechTranscript(base, live) };
      return shown.text ?? base;
    },
    /** In the place of what was shown. When nothing was understood in the end, that stays. */
    insertFinal(text: string, transcript: string): string {
      if (!transcript.trim()) return text;
      const base = withoutLive(text);
      shown = undefined;
      return appendSpeechTranscript(base, withoutFirstWords(transcript, takenWords));
    },
    /** For whoever inserts the final text after a reload. */
    getPlace: (): TranscriptPlace => ({ live: shown?.live ?? '', takenWords }),
  };
}

/** Counted, since a service still changes its spelling and punctuation while it listens. */
function withoutFirstWords(transcript: string, count: number): string {
  return count > 0 ? transcript.slice(listWords(transcript)[count]?.index ?? transcript.length) : transcript;
}

function listWords(text: string): RegExpExecArray[] {
  return [...text.matchAll(WORD)];
}
