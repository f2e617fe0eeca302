/** Readers of the blocks that the backend adds to a user's message. A block that is not well formed stays text. */

const FILES_MARKER = '[[KEST_FILES]]';
const URL_WITH_SCHEME = /^[a-z][a-z\d+.-]*:\/\//i;
const MARKDOWN_BLOCK = /^(#{1,6}\s|[-*+]\s|\d+[.)]\s|>|```|~~~|\|)/;

export interface MentionedSession {
  name: string;
  id: string;
  workspace: string;
}

/** The conversation whose agent sent a message. */
export interface SessionMessageSource {
  fromName: string;
  fromId: string;
  workspace: string;
  replyTo: string;
}

/**
 * Takes the last marker line and reads up to the next line that starts with `[[`, or to the end.
 * One line that is no path, or an empty list, leaves the whole text as it was.
 */
export function parseFileListMarker(text: string): { text: string; files: string[] } {
  const lines = text.split(/\r?\n/);
  const start = lines.findLastIndex((line) => line.trim() === FILES_MARKER);
  if (start < 0) return { text, files: [] };
  const stop = lines.findIndex((line, index) => index > start && line.trim().startsWith('[['));
  const files = filledLines(lines.slice(start + 1, stop < 0 ? undefined : stop));
  if (files.length === 0 || !files.every(isFileListPath)) return { text, files: [] };
  const before = lines.slice(0, start);
  return { text: stop < 0 ? before.join('\n').trimEnd() : [...before, ...lines.slice(stop)].join('\n').trim(), files };
}

/**
 * Lines without a name, an id or a third field are skipped, yet the block still leaves the text.
 * Since lines arrive trimmed, the label keeps an empty workspace readable: a third field of
 * `workspace:` gives ''.
 */
export function parseMentionedSessions(text: string): { text: string; sessions: MentionedSession[] } {
  const block = extractMarkedBlock(text, '[[KEST_SESSIONS]]', '[[/KEST_SESSIONS]]');
  if (!block) return { text, sessions: [] };
  const sessions = block.lines.flatMap((line) => {
    const [name, id, workspace] = line.split('\t');
    return name && id && workspace !== undefined
      ? { name, id, workspace: workspace.replace(/^workspace:\s*/, '') }
      : [];
  });
  return { text: block.text, sessions };
}

export function parseSessionMessageSource(text: string): { text: string; source?: SessionMessageSource } {
  const block = extractMarkedBlock(text, '[[KEST_SESSION_MESSAGE]]', '[[/KEST_SESSION_MESSAGE]]');
  const read = (prefix: string) => block?.lines.find((line) => line.startsWith(prefix))?.slice(prefix.length) ?? '';
  const [fromName = '', fromId] = read('from: ').split('\t');
  // Without a tab and an id after the name in `from: `, the block stays in the text.
  if (!block || !fromId) return { text };
  const [replyTo = ''] = read('reply_to: ').split('\t');
  return { text: block.text, source: { fromName, fromId, workspace: read('workspace: '), replyTo } };
}

/** What was written, without the blocks that the backend has added. */
export function withoutMarkerBlocks(text: string): string {
  // The file list goes first because the next `[[` line ends it. With a session block cut out
  // beforehand, prose that followed that block would be read as paths and spoil the list.
  return parseSessionMessageSource(parseMentionedSessions(parseFileListMarker(text).text).text).text;
}

/**
 * Gives undefined unless the closing mark comes after the opening one. The text on both sides is
 * joined and trimmed.
 */
function extractMarkedBlock(text: string, open: string, close: string) {
  const start = text.indexOf(open);
  const end = start < 0 ? -1 : text.indexOf(close, start + open.length);
  if (end < 0) return undefined;
  return {
    lines: filledLines(text.slice(start + open.length, end).split('\n')),
    text: (text.slice(0, start) + text.slice(end + close.length)).trim(),
  };
}

/**
 * `src/a` and `notes.txt` pass; `README`, with neither slash nor extension, does not, nor does `-
 * src/a`.
 */
function isFileListPath(line: string): boolean {
  if (URL_WITH_SCHEME.test(line) || MARKDOWN_BLOCK.test(line)) return false;
  return /[/\\]|\.\w+$/.test(line);
}

function filledLines(lines: string[]): string[] {
  return lines.map((line) => line.trim()).filter(Boolean);
}
