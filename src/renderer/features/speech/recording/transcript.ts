const WITHOUT_BLANKS = /[\u3000-\u303F\u3400-\u4DBF\u4E00-\u9FFF\uFF00-\uFFEF]/;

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

/** Shows the words heard so far at the end of a text, and takes them out again when given nothing. */
export function createLiveInsertion() {
  let last: { base: string; live: string; shown: string } | undefined;

  /** What the person typed, or sent away, while speaking is theirs. */
  function findBase(text: string): string {
    if (!last) return text;
    if (text === last.shown) return last.base;
    const at = last.live ? text.lastIndexOf(last.live) : -1;
    return at < 0 ? text : text.slice(0, at).replace(/\n$/, '') + text.slice(at + last.live.length);
  }

  return (text: string, live: string | undefined): string => {
    const base = findBase(text);
    last = live === undefined ? undefined : { base, live: live.trim(), shown: appendSpeechTranscript(base, live) };
    return last?.shown ?? base;
  };
}
