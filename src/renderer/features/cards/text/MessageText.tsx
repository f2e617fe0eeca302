/*
 * Draws one text row of a chat: its origin, its references, its body, a delivery note, and either
 * the stream cursor or the actions. readTextRow first turns the stored message into a ShownText,
 * and the rest works from that: the format chooses how TextBody draws, the files and sessions go
 * to MessageReferences, and the text decides whether there is a body. The author, worked out from
 * position and content, marks the shell and limits the document layout to assistants.
 */
import { clsx } from 'clsx';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChatMessage, TextMessageStatus } from '../../../../common/records/message.ts';
import { cutLongWords, findDirection, limitAccents } from '../../../base/values/text.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { useConversationContext } from '../../../state/conversations/conversation-context.ts';
import type { DisplayFlags } from '../../../state/messages/display-item.ts';
import { useFindNeighbour } from '../../../state/preview-tabs/neighbours.ts';
import { useOpenFileInPreview } from '../../../state/preview-tabs/open-file.ts';
import { toMemberStyle, useConversationColor } from '../../../state/teams/conversation-color.ts';
import { MarkdownView } from '../../markdown/MarkdownView.tsx';
import { CollapsibleContent } from '../parts/CollapsibleContent.tsx';
import card from '../parts/card.module.css';
import { toCodeFence } from '../parts/format.ts';
import { StreamCursor } from '../parts/marks.tsx';
import { canForkMessage } from './fork.ts';
import { MessageActions } from './MessageActions.tsx';
import { MessageOrigin } from './MessageOrigin.tsx';
import { MessageReferences } from './MessageReferences.tsx';
import styles from './MessageText.module.css';
import { isDocumentLayout, readTextRow, type ShownText, toCopiedText } from './read-text.ts';

const JSON_HEIGHT = 200;
const CODE_STYLE = { marginBlock: 4 };
/**
 * A status without an entry gets no caption. The table is consulted for messages on the right
 * only, so a reply never shows a delivery state.
 */
const DELIVERY_KEYS: Partial<Record<TextMessageStatus, string>> = {
  pending: 'messages.delivery.pending',
  rezu: 'messages.delivery.unknown',
  error: 'messages.delivery.dropped',
};

interface MessageTextProps extends Partial<DisplayFlags> {
  message: ChatMessage<'text'>;
}

/** One view for the growing and for the finished text, so that nothing moves when it ends. */
export function MessageText({ message, isStreaming = false, showCopyRow, turnTexts, ...place }: MessageTextProps) {
  const { t } = useTranslation();
  // Together with the display flags collected in place, this decides whether the actions offer a
  // fork.
  const forkCapability = useConversationContext()?.forkCapability;
  const isMobile = useIsMobile();
  // Redrawing for a changed flag or layout parses nothing again. This relies on a changed row
  // arriving as a new message object.
  const shown = useMemo(() => readTextRow(message, t), [message, t]);
  const { position, status, content } = message;
  const senderColor = useConversationColor(content.senderConversationId);
  const hasText = /\S/.test(shown.text);
  // White space counts as no text. A row may live on its references alone, but one without any,
  // such as a reply that is all thoughts so far, draws nothing, not even its origin or the cursor.
  // The return has to stay below the hooks.
  if (!hasText && !shown.source && shown.files.length + shown.sessions.length === 0) return null;

  // The order matters: a scheduled task's message counts as the user's wherever it stands, and the
  // teammate flag is asked only after that.
  const author = position === 'right' || content.cronMeta ? 'user' : content.teammateMessage ? 'teammate' : 'assistant';
  const isAssistant = author === 'assistant';
  const deliveryKey = position === 'right' && status && DELIVERY_KEYS[status];
  // The cursor and the actions exclude each other: the actions wait for the end of the stream, and
  // a mobile layout does not get them.
  return (
    <div
      className={clsx(styles.message, position === 'right' && styles.own)}
      style={toMemberStyle(senderColor)}
      data-message-shell={author}
      data-layout={isAssistant && isDocumentLayout(shown.text) ? 'document' : 'bubble'}
      data-streaming={isStreaming}
    >
      <MessageOrigin content={content} />
      <MessageReferences conversationId={message.conversation_id} {...shown} />
      {hasText && (
        <div className={styles.body} data-testid="message-text-content">
          <TextBody shown={shown} isStreaming={isStreaming} />
        </div>
      )}
      {deliveryKey && <p className={card.caption}>{t(deliveryKey)}</p>}
      {isStreaming && (
        <div className={clsx(styles.cursorLine, isMobile && styles.flat)}>
          <StreamCursor />
        </div>
      )}
      {!isStreaming && showCopyRow && !isMobile && (
        <MessageActions
          message={message}
          getCopiedText={() => toCopiedText(shown, turnTexts)}
          canFork={canForkMessage(forkCapability, place)}
          testId={isAssistant ? 'assistant-message-actions' : undefined}
        />
      )}
    </div>
  );
}

function TextBody({ shown: { text, format }, isStreaming }: { shown: ShownText; isStreaming: boolean }) {
  const workspace = useConversationContext()?.workspace;
  const openFile = useOpenFileInPreview(workspace);
  // The && keeps an undefined workspace from becoming the path "undefined/". Only the markdown
  // case uses this and openFile, but hooks may not be called inside a case.
  const findNeighbour = useFindNeighbour(workspace && `${workspace}/`, workspace);
  switch (format) {
    // For a person's own words and team notices, where signs such as asterisks stay as they are.
    case 'plain':
      return (
        <p className={clsx(card.text, styles.plain)} dir={findDirection(text)}>
          {cutLongWords(limitAccents(text))}
        </p>
      );
    case 'json':
      // The code block indents it, and leaves its numbers as they were written.
      return (
        <CollapsibleContent maxHeight={JSON_HEIGHT}>
          <MarkdownView codeStyle={CODE_STYLE}>{toCodeFence(text.trim(), 'json')}</MarkdownView>
        </CollapsibleContent>
      );
    // A JSON reply that is still growing is drawn here first and moves to the json case once it
    // parses.
    case 'markdown':
      return (
        <MarkdownView
          streaming={isStreaming}
          codeStyle={CODE_STYLE}
          onLocalFileLink={openFile}
          findNeighbour={findNeighbour}
        >
          {text}
        </MarkdownView>
      );
  }
}
