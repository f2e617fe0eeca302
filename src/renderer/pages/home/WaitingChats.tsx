import { useEffect, useEffectEvent } from 'react';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { useStore } from '../../base/react/store.ts';
import { formatConversationCreateError } from '../../state/failures/word.ts';
import { useNewChat } from './choices/use-new-chat.ts';
import { changeChat, type NewChat, newChats, refuseChat, type SentMessage } from './new-chats.ts';
import { isTakenBack, sendChat } from './send/send-chat.ts';

/**
 * Enter may come before it is known with which model and permissions the assistant starts. The message leaves as soon as
 * it is, whatever page is shown by then: a guess would be taken for the person's choice, and might allow more.
 */
export function WaitingChats() {
  const { shown, others } = useStore(newChats);
  return [...others, shown].map(
    (chat) => chat.sent?.isWaiting && <WaitingChat key={chat.id} chat={chat} message={chat.sent} />,
  );
}

function WaitingChat({ chat, message }: { chat: NewChat; message: SentMessage }) {
  const { recipient, load, assistant, locale, choices } = useNewChat(chat);

  const settle = useEffectEvent(() => {
    if (recipient === 'refused' || isTakenBack(chat.id, message) || !assistant) return refuseChat(chat.id);
    changeChat(chat.id, () => ({ sent: { ...message, isWaiting: false } }));
    void sendChat(chat, message, { ...choices, assistantId: assistant.id, locale });
  });
  useEffect(() => {
    if (recipient !== 'loading') settle();
  }, [recipient]);

  const askAnew = useEffectEvent(load);
  useEffect(() => {
    askAnew().catch((error: unknown) => {
      toast.error(formatConversationCreateError(error, i18n.t));
      refuseChat(chat.id);
    });
  }, [chat.id]);
  return null;
}
