import type { Conversation } from '../../../../common/records/conversation.ts';
import type { ChatMessage } from '../../../../common/records/message.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { parseFileListMarker, withoutMarkerBlocks } from '../../../state/messages/marker-blocks.ts';

const FALLBACK_NAME = 'conversation';

type Exported = Pick<Conversation, 'id' | 'name' | 'type'>;

export function buildConversationExportText(conversation: Exported, messages: readonly ChatMessage[], now: Date) {
  const label = (name: string) => i18n.t(`messages.export.${name}Label`);
  const header = [
    `${label('conversation')}: ${conversation.name || label('conversation')}`,
    `${label('conversationId')}: ${conversation.id}`,
    `${label('exportedAt')}: ${now.toISOString()}`,
    `${label('type')}: ${conversation.type}`,
  ];
  const blocks = messages
    .filter((message) => message.type === 'text' || message.type === 'tips')
    .map(({ position, content }) => {
      const role = position === 'right' ? 'user' : position === 'left' ? 'assistant' : 'system';
      return `${label(role)}:\n${role === 'user' ? toTextAndFiles(content.content) : content.content}`;
    });
  const body = blocks.length > 0 ? blocks : [i18n.t('messages.export.noMessages')];
  return [header.join('\n'), ...body].join('\n\n').trimEnd();
}

export function proposeExportFileName(conversation: Exported, messages: readonly ChatMessage[], now: Date): string {
  const date = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0'));
  const question = messages.filter((message) => message.type === 'text').find(({ position }) => position === 'right');
  const slug = sanitize(withoutMarkerBlocks(question?.content.content ?? '').trim() || conversation.name)
    .toLocaleLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, '-')
    .replace(/^-/, '')
    .slice(0, 48)
    .replace(/-$/, '');
  return `${[...date, conversation.id.trim().slice(0, 8) || FALLBACK_NAME, slug || FALLBACK_NAME].join('-')}.txt`;
}

/** The typed name can never lead out of the folder. From the second `copy` on, the name carries that number. */
export function buildExportPath(directory: string, typedName: string, copy = 1): string {
  const name = `${sanitize(typedName.trim().replace(/\.txt$/i, ''))}${copy > 1 ? ` (${copy})` : ''}.txt`;
  if (!directory || /[/\\]$/.test(directory)) return directory + name;
  return directory + (directory.includes('\\') ? '\\' : '/') + name;
}

function toTextAndFiles(stored: string): string {
  return [withoutMarkerBlocks(stored), ...parseFileListMarker(stored).files].filter(Boolean).join('\n');
}

function sanitize(name: string): string {
  return (name.replace(/[<>:"/\\|?*]/g, '_').trim() || FALLBACK_NAME).slice(0, 80);
}
