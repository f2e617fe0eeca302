import type { ChatMessage } from '../../../common/records/message.ts';
import { withoutMarkerBlocks } from '../../state/messages/marker-blocks.ts';
import { cleanReplyText, stripThinkTags } from '../../state/messages/reply-markup.ts';

const MAX_TITLE_LENGTH = 50;

/** What the person typed, newest first, each text once. */
export function listUserPrompts(messages: readonly ChatMessage[]): string[] {
  return [...new Set(listTypedTexts(messages).toReversed())];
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
