/*
 * Turns a stored text row into what is drawn and what is copied. A message on the right passes
 * through three block parsers, each working on what the one before left over; any other is cleaned
 * of its markup and becomes a team notice, JSON or markdown. The remaining functions serve the row
 * around the text: what the copy button yields, whether the layout is that of a document, and how
 * the time is written.
 */
import type { TFunction } from 'i18next';
import type { ChatMessage } from '../../../../common/records/message.ts';
import { TEAM_SYSTEM_SENDER } from '../../../../common/records/team.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';
import {
  type MentionedSession,
  parseFileListMarker,
  parseMentionedSessions,
  parseSessionMessageSource,
  type SessionMessageSource,
} from '../../../state/messages/marker-blocks.ts';
import { cleanReplyText, stripSkillSuggest } from '../../../state/messages/reply-markup.ts';

/**
 * A code fence counts anywhere, the other marks only at the start of a line after at most three
 * spaces. "# Plan" matches, "#Plan" does not.
 */
const DOCUMENT_LINE = /```|^ {0,3}(#{1,6} |[-*+] |\d+\. |> |\|.*\|)/m;
const DOCUMENT_LINE_COUNT = 8;

/** A text row as its reader sees it. */
export interface ShownText {
  text: string;
  format: 'plain' | 'json' | 'markdown';
  /**
   * Paths as the message gives them, not yet joined to a workspace.
   */
  files: string[];
  sessions: MentionedSession[];
  source?: SessionMessageSource;
}

export function readTextRow({ position, content }: ChatMessage<'text'>, t: TFunction): ShownText {
  // What a person types is no thought: a question about think tags keeps all its words.
  if (position === 'right') return readUserText(stripSkillSuggest(content.content));
  const text = cleanReplyText(content.content);
  const isFromTeamSystem = content.teammateMessage && content.senderName === TEAM_SYSTEM_SENDER;
  // The sender is checked first, since a teammate's reply may hold the same JSON. Without a notice
  // the text goes on as an ordinary reply.
  const notice = isFromTeamSystem ? describeTeamNotice(text, t) : undefined;
  if (notice) return { text: notice, format: 'plain', files: [], sessions: [] };
  return { text, format: isJsonStructure(text) ? 'json' : 'markdown', files: [], sessions: [] };
}

export function toCopiedText({ text, files }: ShownText, turnTexts: readonly string[] = []): string {
  // A text that is empty after cleaning becomes an empty array, which flatMap drops, so no blank
  // paragraph is joined in. The row's own text and files are not used in this case.
  if (turnTexts.length > 0) return turnTexts.flatMap((each) => cleanReplyText(each).trim() || []).join('\n\n');
  return files.length > 0 ? `Files:\n${files.map((path) => `- ${path}`).join('\n')}\n\n${text}` : text;
}

export function isDocumentLayout(text: string): boolean {
  if (DOCUMENT_LINE.test(text) || /\n\s*\n/.test(text.trim())) return true;
  // The limit stops the split at eight pieces, however long the text: 20 lines give 8 and count as
  // a document, 7 lines give 7 and do not.
  return text.trim().split('\n', DOCUMENT_LINE_COUNT).length >= DOCUMENT_LINE_COUNT;
}

export function formatMessageTime(timeMs: number, now: Date): string {
  const date = new Date(timeMs);
  const pad = (value: number) => String(value).padStart(2, '0');
  const time = `${pad(date.getHours())}:${pad(date.getMinutes())}`;
  // toDateString holds the local day, month and year, so the same date in another year is not
  // today. getMonth counts from 0, hence the 1 added.
  return date.toDateString() === now.toDateString()
    ? time
    : `${pad(date.getMonth() + 1)}-${pad(date.getDate())} ${time}`;
}

function readUserText(stored: string): ShownText {
  const { text: withoutFiles, files } = parseFileListMarker(stored);
  const { text: withoutSessions, sessions } = parseMentionedSessions(withoutFiles);
  // The spread supplies the text that is left after all three parsers, and the source if there is
  // one.
  return { ...parseSessionMessageSource(withoutSessions), format: 'plain', files, sessions };
}

function describeTeamNotice(text: string, t: TFunction): string | undefined {
  const notice = parseJson(text);
  if (isRecord(notice) && notice.kind === 'round_limit')
    return t('team.systemNotice.roundLimit', { turns: notice.turns });
  if (!isRecord(notice) || notice.kind !== 'context_reset' || typeof notice.member_name !== 'string') return undefined;
  const values = { memberName: notice.member_name };
  if (notice.runtime_status === 'ready') return t('team.systemNotice.contextResetSuccess', values);
  // A status other than ready or failed gives no notice, so the reader sees the JSON itself.
  return notice.runtime_status === 'failed' ? t('team.systemNotice.contextResetRuntimeFailed', values) : undefined;
}

/**
 * Objects, arrays and null count, as typeof calls all three "object"; a bare number or a quoted
 * string stays markdown.
 */
function isJsonStructure(text: string): boolean {
  // The first sign spares a growing reply the parser.
  return /^\s*([{[]|null)/.test(text) && typeof parseJson(text) === 'object';
}
