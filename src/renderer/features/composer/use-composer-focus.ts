import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useLocation } from 'react-router';
import { blurActiveElement, isAutoFocusSuppressed } from '../../base/keyboard/focus.ts';
import { isTypedAhead, takeTypedAhead } from '../../base/keyboard/typed-ahead.ts';
import { touchScreen } from '../../base/platform/media-query.ts';
import { isForConversation, useEventBusListener } from '../../state/events/event-bus.ts';
import type { SendBoxProps } from './send-box-props.ts';

const TAP_WINDOW_MS = 1500;

/** On a desktop the text takes the focus by itself. On a phone only a tap may bring up the keyboard, or a real one. */
export function useComposerFocus(
  props: Pick<SendBoxProps, 'conversationId' | 'disabled' | 'active' | 'onFocused' | 'onChange'>,
  textRef: RefObject<HTMLTextAreaElement | null>,
  isMobile: boolean,
) {
  const { conversationId, disabled, active = true, onFocused, onChange } = props;
  const isDisabled = disabled || !active;
  /** A narrow window beside another one is no phone. */
  const isPhone = isMobile && touchScreen.get();
  const calledAt = useRef(0);
  const handledCount = useRef(0);
  const [requestCount, setRequestCount] = useState(0);
  /** Another one for each way here, such as a click on the chat that is open already. */
  const { key: arrivalKey } = useLocation();
  /** Takes effect with the next render, when a text that was just set is there. */
  const focusAtEnd = () => setRequestCount((count) => count + 1);

  useLayoutEffect(() => {
    if (!textRef.current || isDisabled || (isPhone && !isTypedAhead())) return;
    // A click into the text has made this composer the active one, and has placed the caret.
    if (document.activeElement === textRef.current && handledCount.current === requestCount) return;
    handledCount.current = requestCount;
    calledAt.current = Date.now();
    textRef.current.focus({ preventScroll: true });
    moveCaretToEnd(textRef.current);
    const typed = takeTypedAhead();
    if (typed) onChange((text) => text + typed);
  }, [textRef, requestCount, arrivalKey, isPhone, isDisabled, onChange]);

  useEffect(() => {
    if (isPhone) blurActiveElement();
  }, [isPhone]);

  function answerCall(id: string | undefined): void {
    // Of several composers only the active one takes the focus, so the one that is named becomes that.
    if (id === conversationId) onFocused?.();
    if (isForConversation(id, conversationId)) focusAtEnd();
  }
  useEventBusListener('sendbox.focus', answerCall);
  useEventBusListener('sendbox.reply', (_quote, id) => answerCall(id));

  const textProps = {
    ref: textRef,
    onPointerDown(): void {
      calledAt.current = Date.now();
    },
    onFocus(): void {
      if (isPhone && (Date.now() - calledAt.current > TAP_WINDOW_MS || isAutoFocusSuppressed())) blurActiveElement();
    },
  };
  return { textProps, focusAtEnd };
}

function moveCaretToEnd(area: HTMLTextAreaElement): void {
  area.setSelectionRange(area.value.length, area.value.length);
  area.scrollTop = area.scrollHeight;
}
