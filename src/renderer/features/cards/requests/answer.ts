import type { Store } from '../../../base/react/store.ts';

/** How far the one answer to a request has come. */
export interface Answer {
  phase: 'open' | 'sending' | 'sent' | 'failed';
  /** What the person chose. */
  choice?: string;
  /** Stands for the options that were on offer then. */
  offer?: string;
}

export const UNANSWERED: Answer = { phase: 'open' };

/** Other options can be answered anew, as soon as the answer that is on its way has arrived. */
export function answerTo(offer: string, answer: Answer): Answer {
  return answer.offer === offer || answer.phase === 'sending' ? answer : UNANSWERED;
}

export function isLocked({ phase }: Answer): boolean {
  return phase === 'sending' || phase === 'sent';
}

/** Sends at most one answer, however often it is called; only a failure opens the request again. */
export async function sendAnswer(
  update: Store<Answer>['update'],
  given: { choice: string; offer: string },
  send: () => Promise<unknown>,
): Promise<void> {
  let isFirst = false;
  update((answer) => {
    isFirst = !isLocked(answerTo(given.offer, answer));
    return isFirst ? { ...given, phase: 'sending' } : answer;
  });
  if (!isFirst) return;
  const phase = await send().then(
    () => 'sent' as const,
    () => 'failed' as const,
  );
  update(() => ({ ...given, phase }));
}
