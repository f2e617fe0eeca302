import { createKeptState } from '../../../state/messages/kept-state.ts';
import { answerTo, isLocked, sendAnswer, UNANSWERED } from './answer.ts';

const useKeptAnswer = createKeptState(UNANSWERED);

/** The state is kept outside the card, so that a request that was scrolled away cannot be answered twice. */
export function useAnswer(requestKey: string, offer = '') {
  const [kept, , update] = useKeptAnswer(requestKey);
  const answer = answerTo(offer, kept);
  return {
    ...answer,
    isLocked: isLocked(answer),
    send: (choice: string, request: () => Promise<unknown>) => sendAnswer(update, { choice, offer }, request),
  };
}
