import { isUtf8 } from 'node:buffer';
import { resolve } from 'node:path';
import type { ToolCallContent, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { hasErrorCode, isRecord } from '../../../../common/values.ts';
import { readWhole } from '../../../data/files/content.ts';
import { isMoved, replacesWords } from '../dialects/request-scope.ts';

/** So much is shown of a file that is no text. */
const SHOWN_BYTES = 100;

type Diff = Extract<ToolCallContent, { type: 'diff' }>;

/**
 * What files hold, by the paths under which a call names them: nothing for one that is not there. What cannot be read is
 * left out.
 */
export type Files = ReadonlyMap<string, Buffer | undefined>;

/** Reads what the call would change, while its agent still waits. */
export async function readFiles({ kind, content, locations }: ToolCallUpdate, workspace: string): Promise<Files> {
  // A very large change is told only by its place.
  const places = kind === 'edit' ? (locations ?? []) : [];
  const changes = content?.filter((item) => item.type === 'diff') ?? [];
  const files = new Map<string, Buffer | undefined>();
  async function read(path: string): Promise<void> {
    try {
      files.set(path, await readWhole(resolve(workspace, path)));
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) files.set(path, undefined);
    }
  }
  await Promise.all([...new Set([...changes, ...places].map(({ path }) => path))].map(read));
  return files;
}

/** Whether somebody has written the file since. One that is gone or empty now has nothing to lose. */
export function isWritten(path: string, before: Files, now: Files | undefined): boolean {
  const bytes = now?.get(path);
  return Boolean(bytes?.length && before.has(path) && !before.get(path)?.equals(bytes));
}

/**
 * Some agents give the new text alone, also for a file that they replace, and it would look as if it were new. Adds the
 * present text of each such file, and of those that were `written` since the agent told it; nothing when there is none.
 */
export function withOldTexts(call: ToolCallUpdate, files: Files, written: readonly string[] = []) {
  const isOutdated = (item: ToolCallContent): item is Diff =>
    item.type === 'diff' &&
    (written.includes(item.path) ||
      (isMoved(item, call) && Boolean(textOf(files.get(item.path)))) ||
      lacksOldText(item));
  if (!call.content?.some(isOutdated)) return undefined;
  return call.content.map((item) => (isOutdated(item) ? { ...item, oldText: textOf(files.get(item.path)) } : item));
}

/**
 * Some agents name only the words that they replace. What they would do is told with whole lines, in their places and
 * among their neighbours, and for each place where the words stand.
 */
export function widenPassages(call: ToolCallUpdate, files: Files): ToolCallContent[] {
  const isForAll = isRecord(call.rawInput) && call.rawInput.replace_all === true;
  return (call.content ?? []).map((item) => {
    if (item.type !== 'diff' || !item.oldText) return item;
    const { path, oldText, newText } = item;
    const whole = textOf(files.get(path));
    // Agents see plain line breaks also in a file from Windows.
    const text = oldText.includes('\r') ? whole : whole?.replaceAll('\r\n', '\n');
    const parts = text?.split(oldText) ?? [];
    // Nobody says which one of several places is meant.
    if (parts.length < 2 || (parts.length > 2 && !isForAll)) return item;
    if (text === oldText && !replacesWords(item, call)) return item;
    return { ...item, oldText: text, newText: parts.join(newText) };
  });
}

/** Whether the call only replaces words there. Its agent looks for them again, and leaves what has come around them. */
export function isWidened(path: string, call: ToolCallUpdate, widened: readonly ToolCallContent[]): boolean {
  return widened.some((item) => item.type === 'diff' && item.path === path && !call.content?.includes(item));
}

/** Also in an older encoding, as spreadsheets write it. Nothing when there is no file yet. */
function textOf(bytes: Buffer | undefined): string | undefined {
  // Without a word of it, a picture or workbook that is replaced would look as if it were new.
  if (bytes?.includes(0)) return bytes.toString('latin1', 0, SHOWN_BYTES).replace(/[^ -~]+/g, '…');
  return bytes?.toString(isUtf8(bytes) ? 'utf8' : 'latin1');
}

/** Keeps the old texts that we have read: the agent's next report of the same change would leave them out again. */
export function keepOldTexts(changes: ToolCallUpdate, former: ToolCallUpdate | undefined): ToolCallUpdate {
  if (!changes.content?.some(lacksOldText)) return changes;
  const known = new Map(former?.content?.flatMap((item) => (item.type === 'diff' ? [[item.path, item.oldText]] : [])));
  const content = changes.content.map((item) =>
    lacksOldText(item) ? { ...item, oldText: known.get(item.path) } : item,
  );
  return { ...changes, content };
}

export function lacksOldText(item: ToolCallContent): item is Diff {
  return item.type === 'diff' && (item.oldText === undefined || item.oldText === null);
}
