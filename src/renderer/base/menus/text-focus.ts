import { createContext, type RefObject, useMemo } from 'react';
import { useIsMobile } from '../viewport/layout-context.ts';

/**
 * Puts the caret back into the text beside which something is chosen, so that the person writes on. Absent where there
 * is no such text, and on a phone, where it would bring up the keyboard.
 */
export const TextFocusContext = createContext<(() => void) | undefined>(undefined);

export function useTextFocus(text: RefObject<HTMLTextAreaElement | null>): (() => void) | undefined {
  const isMobile = useIsMobile();
  return useMemo(() => (isMobile ? undefined : () => text.current?.focus({ preventScroll: true })), [isMobile, text]);
}
