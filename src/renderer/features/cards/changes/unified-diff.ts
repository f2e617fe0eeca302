import { createTwoFilesPatch } from 'diff';
import { getLastSegment } from '../../../state/files/file-names.ts';

const UNKNOWN_FILE = 'Unknown file';
/** Comparing two long texts that share little would hold up the window for seconds. */
const COMPARISON_LIMIT_MS = 200;
const PATH_PREFIXES = ['Index: ', '+++ b/', '--- a/'];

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
}

export function parseUnifiedDiff(diff: string, fallbackPath?: string): FileDiffItem {
  const lines = diff.replace(/\r?\n$/, '').split(/\r?\n/);
  return toItem(detectDiffPath(lines) ?? fallbackPath, readBody(lines));
}

export function diffTexts(path: string, oldText: string, newText: string, context = 3): FileDiffItem {
  const patch = createTwoFilesPatch('', '', oldText, newText, '', '', { context, timeout: COMPARISON_LIMIT_MS });
  if (patch !== undefined) return toItem(path, parseUnifiedDiff(patch).lines);
  return toItem(path, [...markAll(oldText, 'removed', '-'), ...markAll(newText, 'added', '+')]);
}

/** A file that was changed several times keeps its first place and shows its last change. */
export function uniqueByPath(items: readonly FileDiffItem[]): FileDiffItem[] {
  return [...new Map(items.map((item) => [item.fullPath, item])).values()];
}

function toItem(path: string | undefined, lines: DiffLine[]): FileDiffItem {
  const fullPath = path || UNKNOWN_FILE;
  const count = (wanted: DiffLine['kind']) => lines.filter(({ kind }) => kind === wanted).length;
  const file_name = getLastSegment(fullPath) || fullPath;
  return { file_name, fullPath, insertions: count('added'), deletions: count('removed'), lines };
}

function detectDiffPath(lines: string[]): string | undefined {
  const after = (prefix: string) => lines.find((line) => line.startsWith(prefix))?.slice(prefix.length);
  const gitPath = /^ a\/(.+) b\/./.exec(after('diff --git') ?? '')?.[1];
  return gitPath ?? PATH_PREFIXES.map((prefix) => after(prefix)?.split('\t')[0]?.trim()).find(Boolean);
}

/** Within a hunk "--- note" is the removed line "-- note", and no header. */
function readBody(lines: string[]): DiffLine[] {
  let isInHunk = false;
  return lines.flatMap((text, index): DiffLine | [] => {
    const startsFileHeader = text.startsWith('--- ') && lines[index + 1]?.startsWith('+++ ');
    if (/^(diff --git|Index: )/.test(text) || (startsFileHeader && lines[index + 2]?.startsWith('@@')))
      isInHunk = false;
    if (text.startsWith('@@')) {
      isInHunk = true;
      return { kind: 'hunk', text };
    }
    if (text.startsWith('\\') || (!isInHunk && /^(---|\+\+\+|[^-+ ]|$)/.test(text))) return [];
    return { kind: text.startsWith('+') ? 'added' : text.startsWith('-') ? 'removed' : 'kept', text };
  });
}

function markAll(text: string, kind: DiffLine['kind'], sign: string): DiffLine[] {
  const lines = text ? text.replace(/\n$/, '').split('\n') : [];
  return lines.map((line) => ({ kind, text: sign + line }));
}
