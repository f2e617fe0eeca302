import { compareTexts } from '../../../common/compare-texts.ts';
import { getDisplayFileName, getLastSegment } from '../../state/files/file-names.ts';

const UNKNOWN_FILE = 'Unknown file';
/** Comparing two long texts that share little would hold up the window for seconds. */
const COMPARISON_LIMIT_MS = 200;
const PATH_PREFIXES = ['Index: ', '+++ b/', '--- a/'];
const QUOTED_NAME = /^(diff --git|Index:|---|\+\+\+|rename from|rename to) "/;
const ESCAPED_CHARACTERS: Record<string, string> = { n: '\n', r: '\r', t: '\t' };

export interface DiffLine {
  kind: 'added' | 'removed' | 'kept' | 'hunk';
  text: string;
}

export interface FileDiffItem {
  file_name: string;
  /** Opens the file, and tells items apart. */
  fullPath: string;
  insertions: number;
  deletions: number;
  /** Without the headers. */
  lines: DiffLine[];
  diff: string;
}

export function parseUnifiedDiff(diff: string, fallbackPath?: string): FileDiffItem {
  const lines = diff.replace(/\r?\n$/, '').split(/\r?\n/);
  return toItem(detectDiffPath(lines) ?? fallbackPath, readBody(lines), diff);
}

export function diffTexts(path: string, oldText: string, newText: string, context = 3): FileDiffItem {
  const name = getLastSegment(path) || path || UNKNOWN_FILE;
  const patch = compareTexts(name, oldText, newText, { context, limitMs: COMPARISON_LIMIT_MS });
  return toItem(path, parseUnifiedDiff(patch).lines, patch);
}

/** The lines that the diff shows of the new version. */
export function extractNewContentFromDiff(diff: string): string {
  const lines = parseUnifiedDiff(diff).lines.filter(({ kind }) => kind === 'added' || kind === 'kept');
  return lines
    .map(({ text }) => text.slice(1))
    .join('\n')
    .trim();
}

/** Within a hunk "--- note" is the removed line "-- note", and no header. */
export function startsNextFile(lines: readonly string[], index: number): boolean {
  const [text = '', second = '', third = ''] = lines.slice(index, index + 3);
  return (
    /^(diff --git|Index: )/.test(text) ||
    (text.startsWith('--- ') && second.startsWith('+++ ') && third.startsWith('@@'))
  );
}

/**
 * What stands before the first hunk. A name with other letters than ASCII's, or with a backslash, is written there as
 * "\303\234bung.md", and is read back.
 */
export function readHeaders(lines: readonly string[]): string[] {
  const end = lines.findIndex((text) => text.startsWith('@@'));
  return lines
    .slice(0, end < 0 ? undefined : end)
    .map((text) =>
      QUOTED_NAME.test(text) ? text.replace(/"((?:[^"\\]|\\.)*)"/g, (_, name) => unescapeName(name)) : text,
    );
}

/** A file that was changed several times keeps its first place and shows all of its changes, in their order. */
export function joinByPath(items: readonly FileDiffItem[]): FileDiffItem[] {
  const changesByPath = Map.groupBy(items, ({ fullPath }) => fullPath);
  return [...changesByPath.values()].map((changes) => changes.reduce(joinChanges));
}

function joinChanges(earlier: FileDiffItem, later: FileDiffItem): FileDiffItem {
  return {
    ...earlier,
    insertions: earlier.insertions + later.insertions,
    deletions: earlier.deletions + later.deletions,
    lines: [...earlier.lines, ...later.lines],
    diff: earlier.diff.replace(/\n?$/, '\n') + later.diff,
  };
}

function toItem(path: string | undefined, lines: DiffLine[], diff: string): FileDiffItem {
  const fullPath = path || UNKNOWN_FILE;
  const count = (wanted: DiffLine['kind']) => lines.filter(({ kind }) => kind === wanted).length;
  const file_name = getDisplayFileName(fullPath) || fullPath;
  return { file_name, fullPath, insertions: count('added'), deletions: count('removed'), lines, diff };
}

function unescapeName(name: string): string {
  return name.replace(/(?:\\[0-7]{3})+|\\(.)/g, (escaped, character?: string) => {
    if (character) return ESCAPED_CHARACTERS[character] ?? character;
    const bytes = escaped.slice(1).split('\\');
    return new TextDecoder().decode(Uint8Array.from(bytes, (octal) => Number.parseInt(octal, 8)));
  });
}

function detectDiffPath(lines: string[]): string | undefined {
  const headers = readHeaders(lines);
  const after = (prefix: string) => headers.find((line) => line.startsWith(prefix))?.slice(prefix.length);
  const gitPath = /^ a\/(.+) b\/./.exec(after('diff --git') ?? '')?.[1];
  return gitPath ?? PATH_PREFIXES.map((prefix) => after(prefix)?.split('\t')[0]?.trim()).find(Boolean);
}

function readBody(lines: string[]): DiffLine[] {
  let isInHunk = false;
  return lines.flatMap((text, index): DiffLine | [] => {
    if (startsNextFile(lines, index)) isInHunk = false;
    if (text.startsWith('@@')) {
      isInHunk = true;
      return { kind: 'hunk', text };
    }
    if (text.startsWith('\\') || (!isInHunk && /^(---|\+\+\+|[^-+ ]|$)/.test(text))) return [];
    return { kind: text.startsWith('+') ? 'added' : text.startsWith('-') ? 'removed' : 'kept', text };
  });
}
