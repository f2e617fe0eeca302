import { getTextInUse } from '../../base/keyboard/focus.ts';
import { isMobileViewport } from '../../base/viewport/viewport.ts';
import { previewStore } from './store.ts';

/** Whether somebody may be typing into this tab: its text, or a field of its page. */
export function isTypedInto(tabId: string | null): boolean {
  return Boolean(getTextInUse()?.closest(`[data-preview-tab="${tabId}"]`));
}

/**
 * Whether a tab that comes to the front would take the keyboard from somebody: what is typed next would then go to the
 * agent, a password too.
 */
export function wouldStopTyping(): boolean {
  const { isOpen, activeTabId } = previewStore.get();
  if (isOpen) return isTypedInto(activeTabId);
  const text = getTextInUse();
  // In a narrow window the panel covers the chat.
  return isMobileViewport() && text !== undefined && 'value' in text && text.value !== '';
}
