import { clsx } from 'clsx';
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import { hasSeveralPictures } from '../../../state/media/jobs.ts';
import { type DisplayItem, displayItemKey, isMessageItem } from '../../../state/messages/display-item.ts';
import { haveSameElements } from '../../../state/messages/rows.ts';
import { useMessageSelector } from '../../../state/messages/use-messages.ts';
import { MessageCard, type MessageCardProps } from '../../cards/MessageCard.tsx';
import { getChatSurfaceWidthClass } from '../chat-surface.ts';
import styles from './MessageItem.module.css';

/** Who speaks is else told by side and colour alone. */
const SPEAKERS = { left: 'messages.export.assistantLabel', right: 'messages.export.userLabel' };

export const MessageItem = memo(function MessageItem(props: MessageCardProps) {
  const { item, isStreaming, highlightedMessageId } = props;
  const { t } = useTranslation();
  const growing = useMessageSelector((rows) => (isStreaming ? rows.findLast(({ id }) => id === item.id) : undefined));

  return (
    <div
      id={`message-${displayItemKey(item)}`}
      className={clsx(styles.row, getChatSurfaceWidthClass(), 'message-item', item.type)}
      data-highlighted={highlightedMessageId ? true : undefined}
      {...describe(item)}
      {...(item.type === 'text' && {
        role: 'group',
        'aria-label': t(item.position === 'right' ? SPEAKERS.right : SPEAKERS.left),
      })}
    >
      <MessageCard {...props} item={growing ?? item} />
    </div>
  );
}, haveSameLook);

function describe(item: DisplayItem) {
  if (item.type === 'artifact') {
    const { kind } = item.artifact;
    return { 'data-testid': `conversation-artifact-${kind}`, 'data-conversation-artifact-kind': kind };
  }
  if (item.type === 'media_generation') {
    return { 'data-testid': 'conversation-media-generation', 'data-wide-image-output': hasSeveralPictures(item) };
  }
  if (item.type === 'image_output_group') {
    return { 'data-testid': 'conversation-image-group-row', 'data-wide-image-output': true };
  }
  if (!isMessageItem(item)) return {};
  const { type, position } = item;
  return { 'data-testid': `message-${type}-${position}`, 'data-message-type': type, 'data-message-position': position };
}

/** Summaries and lists of texts are built anew whenever any row changes, so they are compared by what they hold. */
function haveSameLook(
  { item, ...flags }: MessageCardProps,
  { item: nextItem, ...nextFlags }: MessageCardProps,
): boolean {
  return haveSameFields(flags, nextFlags) && (item === nextItem || haveSameFields(item, nextItem));
}

function haveSameFields(a: object, b: object): boolean {
  return haveSameElements(Object.entries(a).flat(2), Object.entries(b).flat(2));
}
