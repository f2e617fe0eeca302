import { useEffect, useRef } from 'react';
import { isDialogOpen } from '../../../base/keyboard/dialogs.ts';
import { EDITOR, getTextInUse } from '../../../base/keyboard/focus.ts';
import { isKeyboardFree } from '../../../base/keyboard/typed-ahead.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { findComposer } from '../../../state/uploads/use-paste-service.ts';

const CHAT = '[data-conversation-id]';
/** An input is left for good by a click on something else, which may store it. */
const TEXTS = `textarea:enabled, ${EDITOR}`;
/** What an agent is to do instead stays open, though, until one of the buttons beside it has answered. */
const REASON = '[data-open-request] input:enabled';
/** Tabs, trees and lists have a role, and go on with the arrow keys. A link may open a page that has a caret of its own. */
const BUTTONS = 'button:not([role]), a:not([role], [target]), summary, [role="button"]';
/** Keys after a click into it copy from its file or close it, also where nobody can write. */
const PREVIEW = '[data-preview-tab]';

/** So long the library that sorts lists takes each selection from the page after a drop, and a caret is one. */
const DROP_MS = 100;

/** Without its caret a text that has the focus would lose what is typed. */
function keepCaret(text: HTMLTextAreaElement): void {
  const { selectionStart, selectionEnd } = text;
  function putBack(): void {
    const isLost = document.activeElement === text && getSelection()?.rangeCount === 0;
    if (isLost) text.setSelectionRange(selectionStart, selectionEnd);
  }
  window.addEventListener('pointerup', () => setTimeout(putBack, DROP_MS), { once: true });
}

/**
 * A button takes no keys from the mouse: a blank would press it anew. Already during the press, the text in which the
 * person writes has the keyboard, in a team that of the chat which is clicked; so whatever opens gives it back there.
 * Returns a call to the text of the chat that was used last, for keys that nothing takes (`base/keyboard/typed-ahead.ts`).
 * How a composer answers it stands in `use-composer-focus.ts`, and what a click beside its text does in `ComposerPanel.tsx`.
 */
export function useWritingOn(): () => void {
  const lastChat = useRef<HTMLElement>(null);
  const getLastChat = () => (lastChat.current?.isConnected ? lastChat.current : undefined);

  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    let isMouse = false;
    let hasComposed = false;

    function findText(pressed: Element): HTMLElement | undefined {
      const chat = pressed.closest(CHAT);
      const used = document.activeElement;
      // A file beside the chat keeps the keyboard, unless the button belongs to the message.
      const isElsewhere = chat && !chat.contains(used) && (used?.closest(CHAT) || pressed.closest('.sendbox-panel'));
      const isAnswer = used?.closest('fieldset')?.contains(pressed);
      const isOpen = used?.matches(isAnswer ? TEXTS : `${TEXTS}, ${REASON}`);
      if (used instanceof HTMLElement && isOpen && !isElsewhere) return used;
      const preview = pressed.closest<HTMLElement>(PREVIEW);
      if (preview?.contains(used)) return preview;
      return findComposer(chat ?? getLastChat() ?? pressed);
    }

    function press(event: MouseEvent): void {
      // The target may be a shadow's host.
      const [innermost] = event.composedPath();
      const { target } = event;
      if (!isMouse || event.defaultPrevented || !(innermost instanceof Element) || !(target instanceof Element)) return;
      if (!innermost.closest(BUTTONS) || target.closest('[role="dialog"], [role="menu"]')) return;
      const text = findText(target);
      if (!text) return;
      if (text instanceof HTMLTextAreaElement) keepCaret(text);
      const writeOn = () => {
        // Words that are selected elsewhere may be about to be copied.
        if (!String(getSelection()) || getTextInUse()) text.focus({ preventScroll: true });
      };
      // A press that is prevented can drag no picture out.
      if (innermost instanceof HTMLImageElement) return void setTimeout(writeOn);
      event.preventDefault();
      writeOn();
    }

    /** An input method works only where a text has the focus already. Others scroll with the keys after such a click. */
    function read({ target }: MouseEvent): void {
      if (!hasComposed || !isMouse || !isKeyboardFree() || String(getSelection()) || isDialogOpen()) return;
      if (!(target instanceof Element) || target.closest(PREVIEW)?.contains(document.activeElement)) return;
      findText(target)?.focus({ preventScroll: true });
    }

    const on = <Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) =>
      window.addEventListener(name, listener, { signal, capture: ['pointerdown', 'keydown'].includes(name) });
    on('pointerdown', ({ pointerType }) => {
      isMouse = pointerType === 'mouse';
      document.documentElement.toggleAttribute('data-clicked', isMouse);
    });
    on('keydown', () => document.documentElement.removeAttribute('data-clicked'));
    on('mousedown', press);
    on('click', read);
    on('compositionstart', () => {
      hasComposed = true;
    });
    on('focusin', ({ target }) => {
      const chat = target instanceof Element && target.closest<HTMLElement>(CHAT);
      if (chat) lastChat.current = chat;
    });
    return () => listening.abort();
  }, []);

  return () => eventBus.emit('sendbox.focus', getLastChat()?.dataset.conversationId);
}
