/*
 * Puts a question to the bridge beside the conversation and keeps the latest one, with its answer,
 * in state. `ask` shows the question at once, waits for the reply and turns its status into a
 * toast and a text. A counter that `ask` and `close` both raise tells a late reply that it is no
 * longer wanted.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { toast } from '../../../base/kit/index.ts';

export interface SideQuestion {
  question: string;
  /** Absent while the answer is awaited. */
  answer?: string;
}

type Outcome = [tone: 'success' | 'info' | 'warning' | 'error', textKey: string];

const FAILURE: Outcome = ['error', 'error'];
const OUTCOMES: Record<string, Outcome> = {
  ok: ['success', 'answered'],
  noAnswer: ['success', 'noAnswer'],
  unsupported: ['warning', 'unsupported'],
  toolsRequired: ['info', 'toolsRequired'],
  invalid: ['warning', 'emptyQuestion'],
};

/** `onUnanswered` gets a question back when the panel that says why it has no answer goes. */
export function useSideQuestion(conversationId: string, onUnanswered: (question: string) => void) {
  const { t } = useTranslation();
  const [current, setCurrent] = useState<SideQuestion>();
  const generation = useRef(0);
  const unanswered = useRef<string>(undefined);
  // The cleanup below is set up once, yet through this it calls the latest `onUnanswered`.
  const leave = useEffectEvent(close);
  useEffect(() => () => leave(), []);

  async function ask(question: string): Promise<void> {
    // If a second question follows the first, `own` is 1 while the counter is 2, so the first
    // reply is dropped whenever it comes.
    const own = ++generation.current;
    unanswered.current = undefined;
    const toastOptions = { key: 'side-question' };
    toast.info(t('conversation.sideQuestion.started'), toastOptions);
    setCurrent({ question });
    const reply = await ipcBridge.conversation.askSideQuestion
      .invoke({ conversation_id: conversationId, question })
      // Reported below, like an answer that says nothing.
      .catch(() => undefined);
    if (generation.current !== own) return;
    // A failed call leaves no status, so it ends at `FAILURE`, as an unlisted status does.
    const [tone, textKey] = OUTCOMES[reply?.status ?? ''] ?? FAILURE;
    const text = t(`conversation.sideQuestion.${textKey}`);
    toast[tone](text, toastOptions);
    if (tone !== 'success') unanswered.current = question;
    setCurrent({ question, answer: reply?.status === 'ok' ? reply.answer : text });
  }

  function close(): void {
    generation.current++;
    if (unanswered.current !== undefined) onUnanswered(unanswered.current);
    // Emptied once handed over, so that unmounting after `dismiss` doesn't give the question back
    // twice.
    unanswered.current = undefined;
  }

  function dismiss(): void {
    close();
    setCurrent(undefined);
  }

  return { current, isLoading: current !== undefined && current.answer === undefined, ask, dismiss };
}
