import { diffWordsWithSpace } from 'diff';
import { type DiffLine, parseUnifiedDiff, readHeaders, startsNextFile } from '../unified-diff.ts';

/** Beyond this two lines are too long, or too unlike, for marks to help. */
const MAX_WORD_EDITS = 40;

export interface NumberedLine extends DiffLine {
  oldNumber?: number;
  newNumber?: number;
  /** The text of the line that this one replaces, or is replaced by. */
  counterpart?: string;
}

export interface FileDiff {
  path?: string;
  insertions: number;
  deletions: number;
  /** Without their signs. */
  lines: NumberedLine[];
}

/** A text without any file is one empty file. */
export function splitIntoFiles(diff: string): FileDiff[] {
  const lines = diff.split(/\r?\n/);
  const starts = [0];
  let [hasName, hasHunk] = [false, false];
  for (const [index, text] of lines.entries()) {
    const isName = namesFile(text);
    if ((hasHunk && startsNextFile(lines, index)) || (hasName && isName)) {
      starts.push(index);
      [hasName, hasHunk] = [false, false];
    }
    hasName ||= isName;
    hasHunk ||= text.startsWith('@@');
  }
  return starts.map((start, index) => {
    const own = lines.slice(start, starts[index + 1]);
    const headers = readHeaders(own);
    const plainPath = headers
      .find((text) => text.startsWith('+++ '))
      ?.slice(4)
      .split('\t')[0];
    const item = parseUnifiedDiff(own.join('\n'), plainPath);
    const { insertions, deletions, lines: body } = item;
    // A renamed file is told by its old name there.
    const newPath = headers.find((text) => text.startsWith('rename to '))?.slice('rename to '.length);
    const fullPath = newPath ?? item.fullPath;
    if (body.length > 0) return { path: fullPath, insertions, deletions, lines: numberLines(body) };
    // Without a changed line its words are all there is: a rename, a new mode, a note that the file is binary.
    const notes = headers.filter((text) => text.trim()).map((text): NumberedLine => ({ kind: 'hunk', text }));
    return { path: own.some(namesFile) ? fullPath : undefined, insertions, deletions, lines: notes };
  });
}

/** The rows of the two columns: what is removed stands beside what takes its place. */
export function pairLines(lines: readonly NumberedLine[]): [NumberedLine?, NumberedLine?][] {
  const rows: [NumberedLine?, NumberedLine?][] = [];
  let unpaired = 0;
  for (const line of lines) {
    const waiting = line.kind === 'added' ? rows[unpaired] : undefined;
    if (waiting) waiting[1] = line;
    else rows.push([line.kind === 'added' ? undefined : line, line.kind === 'removed' ? undefined : line]);
    if (line.kind !== 'removed') unpaired = waiting ? unpaired + 1 : rows.length;
  }
  return rows;
}

/** The line in pieces, of which those are marked that its counterpart lacks. */
export function markWords({ kind, text, counterpart }: NumberedLine): { text: string; isChanged: boolean }[] {
  const [before, after] = kind === 'added' ? [counterpart, text] : [text, counterpart];
  const changes =
    before !== undefined && after !== undefined && diffWordsWithSpace(before, after, { maxEditLength: MAX_WORD_EDITS });
  if (!changes) return [{ text, isChanged: false }];
  return changes
    .filter((change) => !(kind === 'added' ? change.removed : change.added))
    .map((change) => ({ text: change.value, isChanged: change.added || change.removed }));
}

function namesFile(line: string): boolean {
  return /^(diff --git|Index: )/.test(line);
}

function numberLines(body: readonly DiffLine[]): NumberedLine[] {
  let [oldNumber, newNumber] = [1, 1];
  const lines = body.map(({ kind, text }): NumberedLine => {
    if (kind === 'hunk') {
      const [, oldStart = 1, newStart = 1] = /^@@ -(\d+)\S* \+(\d+)/.exec(text) ?? [];
      [oldNumber, newNumber] = [Number(oldStart), Number(newStart)];
      return { kind, text };
    }
    return {
      kind,
      text: text.slice(1),
      oldNumber: kind === 'added' ? undefined : oldNumber++,
      newNumber: kind === 'removed' ? undefined : newNumber++,
    };
  });
  for (const [removed, added] of pairLines(lines)) {
    if (removed && added && removed !== added) [removed.counterpart, added.counterpart] = [added.text, removed.text];
  }
  return lines;
}
