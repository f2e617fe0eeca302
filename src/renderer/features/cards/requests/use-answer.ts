import { useConversationContext } from '../../../state/conversations/conversation-context.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { createKeptState } from '../../../state/messages/kept-state.ts';
import { answerTo, isLocked, sendAnswer, UNANSWERED } from './answer.ts';

const useKeptAnswer = createKeptState(UNANSWERED);

/** The state is kept outside the card, so that a request that was scrolled away cannot be answered twice. */
export function useAnswer(requestKey: string, offer = '') {
  const [kept, , update] = useKeptAnswer(requestKey);
  const answer = answerTo(offer, kept);
  const conversationId = useConversationContext()?.conversation_id;

  function send(choice: string, request: () => Promise<unknown>) {
    const row = document.activeElement?.closest('.message-item');
    const list = row?.parentElement;
    return sendAnswer(update, { choice, offer }, async () => {
      await request();
      if (row && list) passFocusOn(row, list, conversationId);
    });
  }

  return {
    ...answer,
    isLocked: isLocked(answer),
    send,
  };
}

/** The buttons go with the answer. The next request takes the focus as a whole, so that a held Enter approves nothing. */
function passFocusOn(row: Element, list: Element, conversationId: string | undefined): void {
  if (document.activeElement !== document.body && !row.contains(document.activeElement)) return;
  const next = [...list.querySelectorAll<HTMLElement>('[data-open-request]')].find((card) => !row.contains(card));
  if (next) next.focus();
  else eventBus.emit('sendbox.focus', conversationId);
}
