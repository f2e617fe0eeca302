import { useEffect, useEffectEvent, useState } from 'react';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { HOME_PATH, isOpen } from '../../../base/navigation/navigation.ts';
import { useStore } from '../../../base/react/store.ts';
import { formatConversationCreateError } from '../../../state/failures/word.ts';
import { draftStore, type GuidDraft } from '../composer/draft.ts';
import { offerDraftBack } from '../composer/set-aside.tsx';
import { leavingInputStore } from './start-conversation.ts';

interface FirstMessage {
  /**
   * Whether the page knows to whom it goes, and with which model and permissions, and no other message is leaving;
   * refused when it can go to nobody.
   */
  recipient: 'loading' | 'known' | 'refused';
  /** Asks anew for what the page could not learn. */
  load(): Promise<unknown>;
  send(draft: GuidDraft): void;
}

/**
 * Enter may come before the page knows with which model and permissions the assistant starts. The message then leaves
 * as soon as it does: what the page can only guess would be taken for the person's choice, and might allow more.
 */
export function useSendOnceKnown({ recipient, load, send }: FirstMessage) {
  const [sentInput, setSentInput] = useState<string>();
  const isSent = sentInput !== undefined;
  // Typing on begins the next message. Who changes the sent words takes them back, and presses Enter again.
  const isWaiting = useStore(draftStore, ({ input }) => isSent && input.startsWith(sentInput));

  const settle = useEffectEvent(() => {
    setSentInput(undefined);
    if (isWaiting && recipient === 'known') send({ ...draftStore.get(), input: sentInput ?? '' });
  });
  useEffect(() => {
    if (isSent && (!isWaiting || recipient !== 'loading')) settle();
  }, [isSent, isWaiting, recipient]);

  // Whoever goes on before it has left would take it for sent.
  useEffect(() => (isWaiting ? () => void (isOpen(HOME_PATH) || offerDraftBack()) : undefined), [isWaiting]);

  function requestSend(): void {
    const { input } = draftStore.get();
    const leavingInput = leavingInputStore.get();
    // The same message again, or words that will go on in its conversation.
    if (leavingInput !== undefined && input.startsWith(leavingInput)) return;
    setSentInput(input);
    if (recipient !== 'loading') return;
    load().catch((error: unknown) => {
      setSentInput(undefined);
      toast.error(formatConversationCreateError(error, i18n.t));
    });
  }
  return { isWaiting, requestSend };
}
