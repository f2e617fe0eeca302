import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { useStore } from '../../../base/react/store.ts';
import { formatConversationCreateError } from '../../../state/failures/word.ts';
import { continuesDraft, draftStore, type GuidDraft } from '../composer/draft.ts';
import { offerDraftBack } from '../composer/set-aside.tsx';
import { leavingDraftStore } from './start-conversation.ts';

interface FirstMessage {
  /**
   * Whether the page knows to whom it goes, and with which model and permissions, and no other message is leaving;
   * refused when it can go to nobody.
   */
  recipient: 'loading' | 'known' | 'refused';
  /** Asks anew for what the page could not learn. */
  load(): Promise<unknown>;
  send(draft: GuidDraft): void;
  /** For a writer who has gone on to something else. */
  sendWithoutWriter(draft: GuidDraft): Promise<void>;
}

/**
 * Enter may come before the page knows with which model and permissions the assistant starts. The message then leaves
 * as soon as it does: what the page can only guess would be taken for the person's choice, and might allow more.
 */
export function useSendOnceKnown({ recipient, load, send, sendWithoutWriter }: FirstMessage) {
  const [sent, setSent] = useState<GuidDraft>();
  // The state lags behind, and nothing may be sent twice.
  const unsent = useRef<GuidDraft>(undefined);
  // Typing on begins the next message. Who changes the sent words takes them back, and presses Enter again.
  const isWaiting = useStore(draftStore, (draft) => sent !== undefined && continuesDraft(draft, sent));

  function note(draft: GuidDraft | undefined): void {
    unsent.current = draft;
    setSent(draft);
  }

  const settle = useEffectEvent(() => {
    const draft = unsent.current;
    note(undefined);
    if (draft && isWaiting && recipient === 'known') send({ ...draftStore.get(), input: draft.input });
  });
  useEffect(() => {
    if (sent && (!isWaiting || recipient !== 'loading')) settle();
  }, [sent, isWaiting, recipient]);

  /** Whoever goes on before it has left takes it for sent. */
  function sendOnLeaving(): void {
    const draft = unsent.current;
    if (!draft) return;
    unsent.current = undefined;
    sendWithoutWriter(draft).catch((error: unknown) => {
      console.error('Failed to send a message whose writer has gone on:', error);
      if (draftStore.get().startId === draft.startId) offerDraftBack();
    });
  }
  const leave = useEffectEvent(sendOnLeaving);
  useEffect(() => () => leave(), []);

  function requestSend(): void {
    const draft = draftStore.get();
    const leaving = leavingDraftStore.get();
    // The same message again, or words that will go on in its conversation.
    if (leaving && continuesDraft(draft, leaving)) return;
    note(draft);
    if (recipient !== 'loading') return;
    load().catch((error: unknown) => {
      // Else it has been taken back, or its writer has gone on.
      if (unsent.current !== draft) return;
      note(undefined);
      toast.error(formatConversationCreateError(error, i18n.t));
    });
  }
  return { isWaiting, requestSend, sendOnLeaving };
}
