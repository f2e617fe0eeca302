import { type FocusEvent, useEffect, useEffectEvent, useRef } from 'react';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { insertText } from '../../base/platform/clipboard.ts';
import { SUPPORTED_FILE_EXTENSIONS } from '../files/file-names.ts';
import { isPictureOfText, namePastedFiles, trimPastedText } from './pasted-files.ts';

const OTHER_FIELDS = 'input, textarea, [contenteditable]:not([contenteditable="false" i]), [aria-modal="true"]';

/** The text field of the composer that had the focus last. */
let lastFocused: HTMLTextAreaElement | undefined;

/** Gives a composer what is pasted into it, and, while it was focused last, what is pasted where no field takes it. */
export function usePasteService(onFiles: (files: File[]) => void) {
  const field = useRef<HTMLTextAreaElement>(undefined);
  const imageCount = useRef(0);

  const handlePaste = useEffectEvent((event: ClipboardEvent) => {
    const { clipboardData, defaultPrevented } = event;
    const area = field.current;
    if (!clipboardData || defaultPrevented || !area || area !== lastFocused) return;
    if (area.disabled || area.readOnly || (event.target !== area && shouldAllowNativePaste(event))) return;

    const text = clipboardData.getData('text/plain');
    const files = [...clipboardData.files];
    if (files.length > 0 && !isPictureOfText(files, text)) {
      event.preventDefault();
      onFiles(namePastedFiles(files, SUPPORTED_FILE_EXTENSIONS, () => ++imageCount.current, tellRefused));
    } else if (text !== '' && !/iPhone|iPad|iPod/.test(navigator.userAgent)) {
      area.focus();
      if (insertText(trimPastedText(text))) event.preventDefault();
    }
  });

  useEffect(() => {
    const listening = new AbortController();
    document.addEventListener('paste', (event) => handlePaste(event), { signal: listening.signal });
    return () => listening.abort();
  }, []);

  return {
    onFocus({ currentTarget }: FocusEvent): void {
      field.current = currentTarget.querySelector('textarea') ?? undefined;
      lastFocused = field.current;
    },
  };
}

/** That of the chat around `place`. Elsewhere the one that had the focus last, else the first on the page. */
export function findComposer(place: Element): HTMLTextAreaElement | undefined {
  const chat = place.closest('[data-conversation-id]') ?? document;
  const areas = [...chat.querySelectorAll<HTMLTextAreaElement>('.sendbox-panel textarea:enabled')];
  return areas.find((area) => area === lastFocused) ?? areas[0];
}

function tellRefused(name: string): void {
  toast.warning(i18n.t('common.fileAttach.notPasted', { name }));
}

function shouldAllowNativePaste(event: ClipboardEvent): boolean {
  const [target] = event.composedPath();
  return target instanceof Element && target.closest(OTHER_FIELDS) !== null;
}
