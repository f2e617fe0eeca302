import type { ChatMessage } from '../../../common/records/message.ts';
import type { SelectedSession } from '../../state/conversations/selected-session.ts';
import { type SelectedFile, type SelectedFileItem, toSelectedFileItems } from '../../state/files/selected-file.ts';
import {
  parseFileListMarker,
  parseMentionedSessions,
  withoutMarkerBlocks,
} from '../../state/messages/marker-blocks.ts';
import { cleanReplyText, stripThinkTags } from '../../state/messages/reply-markup.ts';
import { findFileMentions, isMentionOf } from './mention-tokens.ts';

const MAX_TITLE_LENGTH = 50;

export interface Prompt {
  text: string;
  files: SelectedFileItem[];
  sessions: SelectedSession[];
}

/** What the person sent, newest first, each text once, with what went along. */
export function listUserPrompts(messages: readonly ChatMessage[]): Prompt[] {
  const prompts = listTexts(messages, 'right').map((content) => {
    const text = withoutMarkerBlocks(content);
    const { sessions } = parseMentionedSessions(content);
    return {
      text,
      files: toSelectedFileItems(parseFileListMarker(content).files).map((file) => nameAsMentioned(file, text)),
      sessions: sessions.map(({ id, name }) => ({ id, name })),
    };
  });
  const newest = new Map<string, Prompt>();
  for (const prompt of prompts.toReversed()) {
    if (prompt.text.trim() && !newest.has(prompt.text)) newest.set(prompt.text, prompt);
  }
  return [...newest.values()];
}

export function getLastAssistantReplyText(messages: readonly ChatMessage[], isProcessing: boolean): string | undefined {
  if (isProcessing) return undefined;
  return listTexts(messages, 'left')
    .map(cleanReplyText)
    .findLast((text) => text.trim());
}

/** From the first message of the person that gives one. */
export function findTitle(messages: readonly ChatMessage[], firstInput = ''): string | undefined {
  return [...listTypedTexts(messages), firstInput].map(toTitle).find(Boolean);
}

/** A message lists whole paths, of which its text may mention the end. */
function nameAsMentioned(file: SelectedFile, text: string): SelectedFile {
  const steps = file.path.split(/[\\/]/);
  const endings = steps.map((_, index) => steps.slice(index).join('/'));
  const queries = findFileMentions(text).map(({ query }) => query);
  const relativePath = endings.find((ending) => ending && queries.some((query) => isMentionOf(query, ending)));
  return relativePath ? { ...file, relativePath } : file;
}

function toTitle(text: string): string {
  const line = stripThinkTags(text)
    .split('\n')
    .find((candidate) => !['', '```'].includes(candidate.trim()));
  return (line ?? '')
    .replace(/^[#>*\-\d.\s]+/, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, MAX_TITLE_LENGTH)
    .replace(/\p{Surrogate}$/u, '');
}

function listTypedTexts(messages: readonly ChatMessage[]): string[] {
  return listTexts(messages, 'right')
    .map(withoutMarkerBlocks)
    .filter((text) => text.trim());
}

function listTexts(messages: readonly ChatMessage[], side: 'left' | 'right'): string[] {
  return messages.flatMap((row) =>
    row.type === 'text' && row.position === side && !row.hidden ? [row.content.content] : [],
  );
}
