import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useMessageSnapshotGetter } from '../../../state/messages/use-messages.ts';
import { bringBackShelved, type DraftMessage, getDraftMessage, getSendBoxDraft, showFormerPrompt } from '../drafts.ts';
import { editText } from '../edit-text.ts';
import { listUserPrompts, type Prompt } from '../message-texts.ts';
import type { SendBoxProps } from '../send-box-props.ts';
import { type Recall, stepPromptHistory } from './prompt-history.ts';

/** A second Enter, for the prompt that has just left, would send what comes back into its place. */
const DEAF_MS = 2_000;

/** The arrow keys bring back earlier prompts, with the files and conversations that went along. */
export function usePromptHistory({ conversationId, value, onChange }: SendBoxProps) {
  // Read at the key press: a subscription would draw the composer again for every streamed piece.
  const getMessages = useMessageSnapshotGetter();
  const [recall, setRecall] = useState<Recall<DraftMessage>>();
  /** What stands there again in a prompt's place, until the next key. */
  const putBack = useRef<{ text: string; atMs: number }>(undefined);
  const lastKey = useRef<string>(undefined);
  /** Until it is up, what has erased a prompt would go on with the person's own words. Input methods hide the repeats. */
  const heldKey = useRef<string>(undefined);
  const caretLook = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Any other text, typed or cleared by a send, ends the recall.
  if (recall && recall.prompts[recall.index]?.content !== value) setRecall(undefined);

  const isRecalling = recall !== undefined;
  useEffect(() => {
    // Undo, too, brings back what was being written.
    const isFree = value === '' || value === getSendBoxDraft(conversationId).shelved?.content;
    if (isFree && !isRecalling && bringBackShelved(conversationId) && value === '') {
      putBack.current = { text: getSendBoxDraft(conversationId).content, atMs: performance.now() };
      // The Enter that has sent a prompt may be up already. Held down, it sends nothing more.
      if (lastKey.current !== 'Enter') heldKey.current = lastKey.current;
      addEventListener('keyup', () => (heldKey.current = undefined), { once: true });
    }
  }, [conversationId, value, isRecalling]);
  useEffect(() => {
    // The page may have been loaded anew in the midst of a recall.
    bringBackShelved(conversationId);
    return () => void bringBackShelved(conversationId);
  }, [conversationId]);

  function step(key: string, from: Recall<DraftMessage>, area: HTMLTextAreaElement): boolean {
    const next = stepPromptHistory(key, from);
    if (!next) return false;
    const { content } = next.shown;
    setRecall(next.recall);
    editText(area, { text: content, caret: content.length }, onChange);
    if (next.recall) showFormerPrompt(conversationId, next.shown, from.saved);
    else {
      const [prompt, files] = [content, from.prompts[from.index]?.atPath ?? []];
      bringBackShelved(conversationId, { ...from.saved, prompt, files });
    }
    area.scrollTop = area.scrollHeight;
    return true;
  }

  function begin(area: HTMLTextAreaElement): boolean {
    const prompts = listUserPrompts(getMessages()).map(toMessage);
    if (prompts.length === 0) return false;
    bringBackShelved(conversationId);
    return step('ArrowUp', { prompts, index: -1, saved: getDraftMessage(conversationId) }, area);
  }

  /** Whether Enter, pressed now, is meant for the prompt that has left. */
  function isForPrompt(): boolean {
    if (!putBack.current) return false;
    const { text, atMs } = putBack.current;
    if (performance.now() - atMs < DEAF_MS) return true;
    // On a slow line nothing shows yet that it has left. The text tells of the keys that an input method hides.
    return lastKey.current === 'Enter' && value === text && Boolean(getSendBoxDraft(conversationId).leaving?.length);
  }

  /** True when the history took the key. */
  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>): boolean {
    const { key, currentTarget: area } = event;
    // A busy browser holds timers back, but no keys. Late, this one would hide the words that a key has brought back.
    clearTimeout(caretLook.current);
    if ((key === 'Enter' && !event.shiftKey && isForPrompt()) || key === heldKey.current) {
      event.preventDefault();
      return true;
    }
    // Whoever goes on writing has seen it.
    putBack.current = undefined;
    lastKey.current = key;
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return false;
    // Held down, the key is on its way to the top of a long text.
    if (!recall && event.repeat) return false;
    if (!recall && key === 'ArrowUp' && area.selectionEnd > 0) {
      beginUnlessCaretMoves(area);
      return false;
    }
    const isTaken = recall ? step(key, recall, area) : key === 'ArrowUp' && begin(area);
    if (isTaken) event.preventDefault();
    return isTaken;
  }

  /** Where a line ends is known only to the browser. Above the first one, some leave the caret where it is. */
  function beginUnlessCaretMoves(area: HTMLTextAreaElement): void {
    const { value, selectionStart, selectionEnd } = area;
    caretLook.current = setTimeout(() => {
      const hasStayed = area.selectionStart === selectionStart && area.selectionEnd === selectionEnd;
      if (hasStayed && area.value === value && document.activeElement === area) begin(area);
    });
  }

  return { isRecalling, onKeyDown };
}

function toMessage({ text, files, sessions }: Prompt): DraftMessage {
  return { content: text, atPath: files, uploadFile: [], sessions };
}
