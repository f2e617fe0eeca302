import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { mergeSelectedFiles } from '../../../state/files/selected-file.ts';
import { useMessageSnapshotGetter } from '../../../state/messages/use-messages.ts';
import { editText } from '../edit-text.ts';
import { listUserPrompts, type Prompt } from '../message-texts.ts';
import type { SendBoxProps } from '../send-box-props.ts';
import { type Recall, stepPromptHistory } from './prompt-history.ts';

/** A second Enter, for the prompt that has just left, would send what comes back into its place. */
const DEAF_MS = 2_000;

/** The arrow keys bring back earlier prompts, with the files and conversations that went along. */
export function usePromptHistory(props: SendBoxProps) {
  // Read at the key press: a subscription would draw the composer again for every streamed piece.
  const getMessages = useMessageSnapshotGetter();
  const [recall, setRecall] = useState<Recall<Prompt>>();
  /** What was being written before. It can be had nowhere else, so it comes back as soon as the composer is empty. */
  const [shelved, setShelved] = useState<Prompt>();
  const putBackAt = useRef(Number.NEGATIVE_INFINITY);
  // Any other text, typed or cleared by a send, ends the recall.
  if (recall && recall.prompts[recall.index]?.text !== props.value) setRecall(undefined);

  const putBack = useEffectEvent(() => {
    if (!shelved) return;
    setShelved(undefined);
    putBackAt.current = performance.now();
    props.onChange((text) => [recall ? '' : text, shelved.text].filter(Boolean).join('\n\n'));
    props.onSelectedWorkspaceItemsChange(shelved.files);
    props.onSelectedSessionsChange(shelved.sessions);
  });
  useEffect(() => {
    if (props.value === '') putBack();
  }, [props.value]);
  useEffect(() => () => putBack(), []);

  function step(key: string, from: Recall<Prompt>, area: HTMLTextAreaElement): boolean {
    const next = stepPromptHistory(key, from);
    if (!next) return false;
    const { text, files, sessions } = next.shown;
    setRecall(next.recall);
    setShelved(next.recall && from.saved.text.trim() ? from.saved : undefined);
    editText(area, { text, caret: text.length }, props.onChange);
    props.onSelectedWorkspaceItemsChange(mergeSelectedFiles(from.saved.files, files));
    props.onSelectedSessionsChange(sessions);
    area.scrollTop = area.scrollHeight;
    return true;
  }

  function begin(area: HTMLTextAreaElement): boolean {
    const saved = { text: area.value, files: props.selectedWorkspaceItems, sessions: props.selectedSessions };
    const prompts = listUserPrompts(getMessages());
    return prompts.length > 0 && step('ArrowUp', { prompts, index: -1, saved }, area);
  }

  /** True when the history took the key. */
  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>): boolean {
    const { key, currentTarget: area } = event;
    if (key === 'Enter' && !event.shiftKey && performance.now() - putBackAt.current < DEAF_MS) {
      event.preventDefault();
      return true;
    }
    // Whoever goes on writing has seen it.
    putBackAt.current = Number.NEGATIVE_INFINITY;
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return false;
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
    setTimeout(() => {
      const hasStayed = area.selectionStart === selectionStart && area.selectionEnd === selectionEnd;
      if (hasStayed && area.value === value && document.activeElement === area) begin(area);
    });
  }

  return { isRecalling: recall !== undefined, onKeyDown };
}
