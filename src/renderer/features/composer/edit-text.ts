import { flushSync } from 'react-dom';
import { insertText } from '../../base/platform/clipboard.ts';

export interface TextEdit {
  text: string;
  caret: number;
}

/** Changes a composer's text as typing does, so that Undo takes it back. `setText` is for browsers that can't. */
export function editText(area: HTMLTextAreaElement, { text, caret }: TextEdit, setText: (text: string) => void): void {
  const { value } = area;
  area.focus({ preventScroll: true });
  if (value !== text) {
    const shorter = Math.min(value.length, text.length);
    let start = 0;
    while (start < shorter && value[start] === text[start]) start += 1;
    let tail = 0;
    while (tail < shorter - start && value.at(-1 - tail) === text.at(-1 - tail)) tail += 1;
    area.setSelectionRange(start, value.length - tail);
    const inserted = text.slice(start, text.length - tail);
    if (inserted) insertText(inserted);
    else document.execCommand('delete');
    if (area.value !== text) flushSync(() => setText(text));
  }
  area.setSelectionRange(caret, caret);
}
