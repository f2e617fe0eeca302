import { clsx } from 'clsx';
import type { PropsWithChildren } from 'react';
import {
  ConversationContext,
  type ConversationContextValue,
} from '../../../state/conversations/conversation-context.ts';
import { ConversationArtifactsProvider } from '../../../state/messages/ConversationArtifactsProvider.tsx';
import { MessageStoreProvider } from '../../../state/messages/MessageStoreProvider.tsx';
import { CHAT_SURFACE_CONTAINER_CLASS } from '../../message-list/chat-surface.ts';
import styles from './ChatColumn.module.css';

/** The column of any chat, with all that its list and cards need around it. */
export function ChatColumn({ context, children }: PropsWithChildren<{ context: ConversationContextValue }>) {
  return (
    <MessageStoreProvider conversation_id={context.conversation_id}>
      <ConversationContext value={context}>
        <ConversationArtifactsProvider conversation_id={context.conversation_id}>
          <div
            className={clsx(CHAT_SURFACE_CONTAINER_CLASS, styles.column)}
            data-conversation-id={context.conversation_id}
          >
            {children}
          </div>
        </ConversationArtifactsProvider>
      </ConversationContext>
    </MessageStoreProvider>
  );
}
