import { type KeyboardEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import { useMessageSnapshotGetter } from '../../../state/messages/use-messages.ts';
import { listUserPrompts } from '../message-texts.ts';
import { type Recall, stepPromptHistory } from './prompt-history.ts';
import { moveCaretToEnd } from './use-composer-focus.ts';

export function usePromptHistory(text: string, setText: (text: string) => void) {
  // Read at the key press: a subscription would draw the composer again for every streamed piece.
  const getMessages = useMessageSnapshotGetter();
  const [recall, setRecall] = useState<Recall>();
  // Any other text, typed or cleared by a send, ends the recall.
  if (recall && recall.prompts[recall.index] !== text) setRecall(undefined);

  /** True when the history took the key. */
  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>): boolean {
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return false;
    const area = event.currentTarget;
    const listPrompts = () => listUserPrompts(getMessages());
    const next = stepPromptHistory(event.key, { recall, text, caret: area.selectionStart, listPrompts });
    if (!next) return false;
    event.preventDefault();
    flushSync(() => {
      setText(next.text);
      setRecall(next.recall);
    });
    moveCaretToEnd(area);
    return true;
  }

  return { isRecalling: recall !== undefined, onKeyDown };
}
