/*
 * Opens a lazily loaded search dialog from a trigger that the parent draws, or by a shortcut in
 * the desktop app. The element that had focus is kept while the dialog is open. Closing without a
 * choice gives focus back to it, whereas opening a hit forgets it and navigates to the message.
 */
import { type ReactNode, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import type { MessageSearchHit } from '../../../common/records/message.ts';
import { isDialogOpen } from '../../base/keyboard/dialogs.ts';
import { blurActiveElement, leaveFocus, suppressAutoFocus } from '../../base/keyboard/focus.ts';
import { matchesShortcut } from '../../base/keyboard/shortcuts.ts';
import { useKeyDown } from '../../base/keyboard/use-key-down.ts';
import { conversationPath } from '../../base/navigation/navigation.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';

const SearchDialog = lazyView(() => import('./search/SearchDialog.tsx'), 'SearchDialog');

interface ConversationSearchPopoverProps {
  renderTrigger(trigger: { onClick(): void; isActive: boolean }): ReactNode;
  /** After a hit was opened. */
  onSessionClick?(): void;
}

/** Finds messages in all conversations, and opens a conversation at the chosen one. */
export function ConversationSearchPopover({ renderTrigger, onSessionClick }: ConversationSearchPopoverProps) {
  const navigate = useNavigate();
  const [isOpen, setOpen] = useState(false);
  // A ref, since changing it needs no new drawing.
  const opener = useRef<Element>(null);

  function open(): void {
    opener.current = leaveFocus();
    setOpen(true);
  }

  function close(): void {
    setOpen(false);
    // The check covers both null and elements that are not HTML, such as SVG. `preventScroll`
    // keeps the page where it was.
    if (opener.current instanceof HTMLElement) opener.current.focus({ preventScroll: true });
    opener.current = null;
  }

  useKeyDown(isDesktopApp(), (event) => {
    if (!matchesShortcut(event, { key: 'f', shiftKey: true, targetGuard: 'embedded-editor' })) return;
    // The browser's own action is stopped even when another dialog is open and the search
    // therefore stays shut.
    event.preventDefault();
    if (!isOpen && !isDialogOpen()) open();
  });

  async function openHit({ conversation, message_id }: MessageSearchHit): Promise<void> {
    // Must be emptied before the dialog goes away: `close` may still run as `onClosed`, and would
    // otherwise pull focus back to the trigger.
    opener.current = null;
    suppressAutoFocus();
    blurActiveElement();
    setOpen(false);
    // The state tells the conversation page which message to show. The parent hears of it only
    // once the navigation has settled.
    await navigate(conversationPath(conversation.id), {
      state: { targetMessageId: message_id, fromConversationSearch: true },
    });
    onSessionClick?.();
  }

  return (
    <>
      {renderTrigger({ onClick: open, isActive: isOpen })}
      <LazyBoundary onClose={close}>{isOpen && <SearchDialog onOpenHit={openHit} onClosed={close} />}</LazyBoundary>
    </>
  );
}
