import { createPatch, formatPatch } from 'diff/lib/patch/create.js';

interface Comparison {
  /** How long it may hold up its thread for an exact answer. */
  limitMs: number;
  /** How many unchanged lines stand around a change. */
  context?: number;
}

/** A line in its place of the old text, and in that of the new one. */
interface Anchor {
  from: number;
  to: number;
  previous?: Anchor;
}

/** The unified diff of two texts. What is too long to be compared exactly in time is compared coarsely, but whole. */
export function compareTexts(path: string, oldText: string, newText: string, comparison: Comparison): string {
  const { limitMs, context = 3 } = comparison;
  const [before, after] = alignEnds(oldText, newText);
  return (
    createPatch(path, before, after, undefined, undefined, { context, timeout: limitMs }) ??
    formatPatch({
      oldFileName: path,
      newFileName: path,
      oldHeader: undefined,
      newHeader: undefined,
      hunks: toHunks(markLines(splitLines(before), splitLines(after)), context),
    })
  );
}

/** Gives both texts the same end: a last line without its break would count as changed when another follows it. */
function alignEnds(...texts: [string, string]): [string, string] {
  const end = (text: string) => (text === '' || text.endsWith('\n') ? text : `${text}\n`);
  const [before, after] = [end(texts[0]), end(texts[1])];
  return before === after ? texts : [before, after];
}

const splitLines = (text: string) => (text ? text.replace(/\n$/, '').split('\n') : []);

function markLines(before: readonly string[], after: readonly string[]): string[] {
  const marked: string[] = [];
  const mark = (sign: string, lines: readonly string[]) => {
    for (const line of lines) marked.push(sign + line);
  };
  let [from, to] = [0, 0];
  for (const anchor of [...findAnchors(before, after), { from: before.length, to: after.length }]) {
    const room = Math.min(anchor.from - from, anchor.to - to);
    let begin = 0;
    while (begin < room && before[from + begin] === after[to + begin]) begin += 1;
    let end = 0;
    while (end < room - begin && before[anchor.from - end - 1] === after[anchor.to - end - 1]) end += 1;
    mark(' ', before.slice(from, from + begin));
    mark('-', before.slice(from + begin, anchor.from - end));
    mark('+', after.slice(to + begin, anchor.to - end));
    mark(' ', before.slice(anchor.from - end, anchor.from));
    [from, to] = [anchor.from, anchor.to];
  }
  return marked;
}

/** The longest row of lines that stand once in each text, and in the same order in both. */
function findAnchors(before: readonly string[], after: readonly string[]): Anchor[] {
  const places = findSingles(before);
  // The last anchor of the best row of each length, as when sorting cards into piles.
  const rows: Anchor[] = [];
  for (const [line, to] of findSingles(after)) {
    const from = places.get(line);
    if (from === undefined || to === undefined) continue;
    // In a sorted list some lines keep their order by chance, and would tear the rest into shreds.
    if (before[from - 1] !== after[to - 1] && before[from + 1] !== after[to + 1]) continue;
    let [low, high] = [0, rows.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((rows[middle]?.from ?? 0) < from) low = middle + 1;
      else high = middle;
    }
    rows[low] = { from, to, previous: rows[low - 1] };
  }
  const anchors: Anchor[] = [];
  for (let anchor = rows.at(-1); anchor; anchor = anchor.previous) anchors.push(anchor);
  return anchors.reverse();
}

/** The places of the lines that do not come again. */
function findSingles(lines: readonly string[]): Map<string, number | undefined> {
  const places = new Map<string, number | undefined>();
  for (const [place, line] of lines.entries()) places.set(line, places.has(line) ? undefined : place);
  return places;
}

function toHunks(marked: readonly string[], context: number) {
  const parts: { start: number; end: number }[] = [];
  for (const [place, line] of marked.entries()) {
    if (line.startsWith(' ')) continue;
    const last = parts.at(-1);
    if (last && place - last.end <= 2 * context) last.end = place + 1;
    else parts.push({ start: place, end: place + 1 });
  }
  let [place, oldStart, newStart] = [0, 1, 1];
  return parts.map(({ start, end }) => {
    const first = Math.max(0, start - context);
    // Before a part stand only lines that both texts have.
    oldStart += first - place;
    newStart += first - place;
    place = Math.min(marked.length, end + context);
    const lines = marked.slice(first, place);
    const oldLines = lines.filter((line) => !line.startsWith('+')).length;
    const newLines = lines.filter((line) => !line.startsWith('-')).length;
    const hunk = { oldStart, oldLines, newStart, newLines, lines };
    oldStart += oldLines;
    newStart += newLines;
    return hunk;
  });
}
