/** The syntax of "@file" and "@@conversation" in a composer's text. A backslash keeps a boundary inside a token. */

import type { SelectedFile } from '../../state/files/selected-file.ts';

const BOUNDARY = String.raw`\s,;!?()[\]{}`;
const BOUNDARY_CHARACTER = new RegExp(`[${BOUNDARY}]`);
const NEEDS_ESCAPE = new RegExp(String.raw`[\\${BOUNDARY}]`, 'g');
/** Chinese and Japanese, which write no blanks between words. */
const UNSPACED = String.raw`\u3000-\u9fff\uff00-\uffef`;
const MENTION = new RegExp(String.raw`(?<=^|[${BOUNDARY}${UNSPACED}])(@@?)((?:\\.|[^${BOUNDARY}])*)`, 'gs');
/** What a sentence may put right behind a name: "@notes.md.", "@notes.md's" or "@notes.md，谢谢". */
const SENTENCE_ENDING = /^(['’]\p{L}+)?[\p{P}\p{S}]*$|^[，。、；：！？]/u;

export interface MentionToken {
  start: number;
  end: number;
  /** What follows the marks, without its escapes. */
  query: string;
  rawQuery: string;
  token: string;
}

export function findSessionMentions(text: string): MentionToken[] {
  return findMentions(text, '@@');
}

export function findFileMentions(text: string): MentionToken[] {
  return findMentions(text, '@');
}

export function parseSessionMentionAt(text: string, caret: number): MentionToken | undefined {
  return findSessionMentions(text).find(isAround(clamp(caret, text)));
}

export function parseFileMentionAt(text: string, caret: number): MentionToken | undefined {
  return findFileMentions(text).find(isAround(clamp(caret, text)));
}

export function formatSessionMention(name: string): string {
  return `@@${name.replace(NEEDS_ESCAPE, '\\$&')}`;
}

export function formatFileMention({ relativePath, path }: SelectedFile): string | undefined {
  const target = relativePath || path;
  return target ? `@${target.replace(NEEDS_ESCAPE, '\\$&')}` : undefined;
}

export function getMentionMenuAction(key: string, hasItems: boolean): 'dismiss' | 'down' | 'up' | 'accept' | undefined {
  if (key === 'Escape') return 'dismiss';
  if (!hasItems) return undefined;
  if (key === 'ArrowDown') return 'down';
  if (key === 'ArrowUp') return 'up';
  return key === 'Enter' || key === 'Tab' ? 'accept' : undefined;
}

export function replaceMentionToken(text: string, start: number, end: number, token: string) {
  return splice(text, start, end, BOUNDARY_CHARACTER.test(text.charAt(end)) ? token : `${token} `);
}

/** With the blanks that keep the token apart from its neighbours. */
export function insertTokenAtCaret(text: string, caret: number, token: string) {
  const at = clamp(caret, text);
  const before = at > 0 && !BOUNDARY_CHARACTER.test(text.charAt(at - 1)) ? ' ' : '';
  const after = BOUNDARY_CHARACTER.test(text.charAt(at)) ? '' : ' ';
  return splice(text, at, at, before + token + after);
}

/** Whether a token stands for what is attached under this name, also with the sentence going on behind it. */
export function isMentionOf(query: string, name: string): boolean {
  return query.startsWith(name) && SENTENCE_ENDING.test(query.slice(name.length));
}

/** Without the tokens of these names, and without the blank that each would leave too many. */
export function removeFileMentions(text: string, names: readonly string[]): string {
  return findFileMentions(text).reduceRight((rest, { start, end, query }) => {
    const name = names.find((one) => isMentionOf(query, one));
    if (name === undefined) return rest;
    const [before, after] = [rest.slice(0, start), rest.slice(end - (query.length - name.length))];
    return /^\p{P}/u.test(after) ? before.replace(/ $/, '') + after : before + after.replace(/^ /, '');
  }, text);
}

/** The selected conversations that the text still mentions; each mention keeps one. */
export function pruneSessionMentions<Session extends { id: string }>(
  text: string,
  selected: Session[],
  queryById: ReadonlyMap<string, string>,
): Session[] {
  if (selected.length === 0) return selected;
  const queries = findSessionMentions(text).map(({ query }) => query);
  return selected.filter(({ id }) => {
    const name = queryById.get(id);
    if (name === undefined) return true;
    const exact = queries.indexOf(name);
    const index = exact < 0 ? queries.findIndex((query) => isMentionOf(query, name)) : exact;
    return index >= 0 && queries.splice(index, 1).length > 0;
  });
}

/** The tokens that stand for something attached. */
export function getMentionHighlightRanges(
  fileTokens: readonly MentionToken[],
  attachedFileKeys: ReadonlySet<string>,
  sessionTokens: readonly MentionToken[],
  attachedNames: readonly string[],
): { start: number; end: number }[] {
  const names = [...attachedNames];
  const takeName = (query: string) => {
    const index = findName(names, query);
    return index < 0 ? undefined : names.splice(index, 1)[0];
  };
  const fileNames = [...attachedFileKeys];
  return [
    ...fileTokens.map((token) => ({ token, name: fileNames[findName(fileNames, token.query)] })),
    ...sessionTokens.map((token) => ({ token, name: takeName(token.query) })),
  ]
    .flatMap(({ token: { start, end, query }, name }) =>
      name === undefined ? [] : [{ start, end: end - (query.length - name.length) }],
    )
    .sort((a, b) => a.start - b.start);
}

function findMentions(text: string, marks: '@' | '@@'): MentionToken[] {
  return [...text.matchAll(MENTION)]
    .filter((match) => match[1] === marks)
    .map(({ 0: token, 2: rawQuery = '', index: start }) => ({
      start,
      end: start + token.length,
      query: rawQuery.replace(/\\(.)/gs, '$1'),
      rawQuery,
      token,
    }));
}

function isAround(caret: number) {
  return ({ start, end }: MentionToken) => start < caret && caret <= end;
}

function clamp(caret: number, text: string): number {
  return Math.min(Math.max(caret, 0), text.length);
}

function splice(text: string, start: number, end: number, inserted: string) {
  return { text: text.slice(0, start) + inserted + text.slice(end), caret: start + inserted.length };
}

/** The name that a token's query says, rather whole than with something behind it. */
function findName(names: readonly string[], query: string): number {
  const exact = names.indexOf(query);
  return exact < 0 ? names.findIndex((name) => isMentionOf(query, name)) : exact;
}
