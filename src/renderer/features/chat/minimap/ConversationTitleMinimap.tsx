import { Search } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isDialogOpen } from '../../../base/keyboard/dialogs.ts';
import { leaveFocus } from '../../../base/keyboard/focus.ts';
import { matchesShortcut } from '../../../base/keyboard/shortcuts.ts';
import { useKeyDown } from '../../../base/keyboard/use-key-down.ts';
import { onPageEvent } from '../../../base/platform/page-events.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { CHAT_SEARCH_PANEL_OPEN_EVENT } from '../../../state/messages/message-jump.ts';
import type { OpenMinimap } from './use-title-minimap.ts';

const MinimapPanel = lazyView(() => import('./MinimapPanel.tsx'), 'MinimapPanel');

interface MinimapProps {
  conversation_id: string;
  hideTrigger?: boolean;
}

/** The outline of a conversation, with a search. Give it the conversation's id as its key. */
export function ConversationTitleMinimap({ conversation_id, hideTrigger = false }: MinimapProps) {
  const { t } = useTranslation();
  const trigger = useRef<HTMLButtonElement>(null);
  const [keyword, setKeyword] = useState('');
  /** A new value for each opening, which reads the history anew. */
  const [opening, setOpening] = useState<OpenMinimap['opening']>();

  function openSearch(): void {
    const left = leaveFocus();
    setOpening((current) => ({ isSearch: true, opener: current ? current.opener : left }));
  }

  useEffect(
    () =>
      onPageEvent(CHAT_SEARCH_PANEL_OPEN_EVENT, (detail) => {
        if (detail.conversation_id === conversation_id) openSearch();
      }),
    [conversation_id],
  );

  // A browser keeps its own search.
  useKeyDown(isDesktopApp(), (event) => {
    if (!matchesShortcut(event, { key: 'f', targetGuard: 'embedded-editor' })) return;
    event.preventDefault();
    if (!isDialogOpen()) openSearch();
  });

  return (
    <>
      {!hideTrigger && (
        <IconButton
          ref={trigger}
          icon={Search}
          size="small"
          label={t('conversation.minimap.searchAria')}
          tooltip={t('conversation.minimap.searchHint')}
          aria-haspopup="dialog"
          aria-expanded={opening !== undefined}
          onClick={() => setOpening(opening ? undefined : { isSearch: false, opener: document.activeElement })}
        />
      )}
      {opening && (
        <LazyBoundary onClose={() => setOpening(undefined)}>
          <MinimapPanel
            conversationId={conversation_id}
            opening={opening}
            trigger={trigger}
            keyword={keyword}
            onKeywordChange={setKeyword}
            onClose={() => setOpening(undefined)}
          />
        </LazyBoundary>
      )}
    </>
  );
}
