/*
 * Runs the open minimap: it loads the turns, filters them by the keyword, tracks the active one
 * and closes the panel. The keyword belongs to the caller, while the active index and the search
 * mode live here. The `opening` object stands for one opening by its identity: a new one loads the
 * turns again and moves the focus again. Key and press listeners sit on the window for as long as
 * the panel is mounted, and share the composition ref with the input's handlers.
 */
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { dispatchChatMessageJump } from '../../../state/messages/message-jump.ts';
import { fetchAllConversationMessages } from '../../../state/messages/message-pages.ts';
import { placeMinimapPanel } from './placement.ts';
import { buildMinimapItems, filterMinimapItems, type MinimapItem, normalizeKeyword } from './turns.ts';

/**
 * `opening` has to stay the same object between renders. A new one on each render would restart
 * the load and take the focus every time.
 */
export interface OpenMinimap {
  conversationId: string;
  /** `opener` gets the focus back. */
  opening: { isSearch: boolean; opener: Element | null };
  trigger: RefObject<HTMLElement | null>;
  keyword: string;
  onKeywordChange(keyword: string): void;
  onClose(): void;
}

/** The state of the open panel: its turns, its place, and the keys and presses that it answers. */
export function useTitleMinimap({ conversationId, opening, trigger, keyword, onClose }: OpenMinimap) {
  const panel = useRef<HTMLDivElement>(null);
  const input = useRef<HTMLInputElement>(null);
  // Undefined unless an input method is composing text. The flag notes a press outside that came
  // meanwhile.
  const composition = useRef<{ closesAtEnd: boolean }>(undefined);
  const [isSearching, setSearching] = useState(opening.isSearch);
  const [chosenIndex, setActiveIndex] = useState(0);

  const { items, failure } = useTurns(conversationId, opening);
  const normalizedKeyword = normalizeKeyword(keyword);
  const filteredItems = useMemo(() => filterMinimapItems(items ?? [], normalizedKeyword), [items, normalizedKeyword]);
  const count = filteredItems.length;
  // The chosen index is not reset when the keyword changes, so it may lie past the end: 5 with
  // three matches falls back to 0. With -1 no turn is active.
  const activeIndex = !isSearching || count === 0 ? -1 : chosenIndex < count ? chosenIndex : 0;

  // A layout effect moves the focus before the browser paints. For a search the old keyword is
  // selected, so typing replaces it.
  useLayoutEffect(() => {
    if (opening.isSearch) input.current?.select();
    (opening.isSearch ? input : panel).current?.focus();
  }, [opening]);

  // The focus goes back for Escape and for a jump. A press outside calls onClose directly and
  // leaves the focus to where the user pressed.
  function close(): void {
    if (opening.opener instanceof HTMLElement) opening.opener.focus({ preventScroll: true });
    onClose();
  }

  function jumpToItem({ messageId, msgId }: MinimapItem): void {
    dispatchChatMessageJump({ conversation_id: conversationId, messageId, msgId });
    close();
  }

  const onMouseDown = useEffectEvent((event: MouseEvent) => {
    // The composed path holds all nodes that the event passes, so presses on anything inside the
    // panel or the trigger count as theirs.
    if (event.composedPath().some((node) => node === panel.current || node === trigger.current)) return;
    // During a composition the press is only noted, and onCompositionEnd closes the panel once the
    // text is finished.
    if (composition.current) composition.current.closesAtEnd = true;
    else onClose();
  });

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // Keys that were handled already and shortcuts with a modifier are left alone.
    if (event.defaultPrevented || event.metaKey || event.ctrlKey || event.altKey) return;
    const active = filteredItems[activeIndex];
    if (event.key === 'Escape') close();
    else if (active && event.key === 'ArrowDown') setActiveIndex((activeIndex + 1) % count);
    else if (active && event.key === 'ArrowUp') setActiveIndex((activeIndex + count - 1) % count);
    else if (active && event.key === 'Enter') jumpToItem(active);
    else return;
    // Reached only for a key that was handled. Stopping it in the capture phase at the window
    // keeps it from the input and the page below.
    event.preventDefault();
    event.stopPropagation();
  });

  // Listening once is enough, because effect events see the values of the latest render. One abort
  // removes both listeners.
  useEffect(() => {
    const listening = new AbortController();
    const options = { signal: listening.signal, capture: true };
    window.addEventListener('mousedown', (event) => onMouseDown(event), options);
    window.addEventListener('keydown', (event) => onKeyDown(event), options);
    return () => listening.abort();
  }, []);

  const inputProps = {
    readOnly: !isSearching,
    onFocus: () => setSearching(true),
    // Leaving an empty input ends the search, and with it the active turn. A keyword or a running
    // composition keeps it on.
    onBlur: () => setSearching(normalizedKeyword !== '' || composition.current !== undefined),
    onCompositionStart(): void {
      composition.current = { closesAtEnd: false };
    },
    onCompositionEnd(): void {
      if (composition.current?.closesAtEnd) onClose();
      composition.current = undefined;
    },
  };

  const place = usePlace(count);
  return {
    panel,
    input,
    inputProps,
    place,
    items,
    failure,
    filteredItems,
    normalizedKeyword,
    isSearching,
    activeIndex,
    setActiveIndex,
    jumpToItem,
  };
}

/** Neither turns nor a failure while they load. */
function useTurns(conversationId: string, opening: object): { items?: MinimapItem[]; failure?: unknown } {
  // The result carries the opening it was loaded for, so after a new opening the old turns are
  // ignored at once, without a reset.
  const [loaded, setLoaded] = useState<{ opening: object; items?: MinimapItem[]; failure?: unknown }>();
  useEffect(() => {
    const loading = new AbortController();
    const { signal } = loading;
    fetchAllConversationMessages(conversationId, { signal }).then(
      (rows) => signal.aborted || setLoaded({ opening, items: buildMinimapItems(rows) }),
      (failure: unknown) => {
        // A load that was given up is neither reported nor stored, whether it failed by the abort
        // or otherwise.
        if (signal.aborted) return;
        console.error('[ConversationTitleMinimap] Failed to load conversation messages:', failure);
        setLoaded({ opening, failure });
      },
    );
    return () => loading.abort();
  }, [conversationId, opening]);
  return loaded?.opening === opening ? loaded : {};
}

function usePlace(itemCount: number) {
  // Passing the function itself measures only on the first render. Later a resize measures again,
  // while a new count merely places the panel anew.
  const [{ viewport, header }, setMeasures] = useState(measure);
  useEffect(() => {
    const measureAgain = () => setMeasures(measure());
    window.addEventListener('resize', measureAgain);
    return () => window.removeEventListener('resize', measureAgain);
  }, []);
  return placeMinimapPanel(viewport, header, itemCount);
}

function measure() {
  // Without a header on the page this is undefined, and the panel is centred in the window
  // instead.
  const header = document.querySelector('.chat-layout-header')?.getBoundingClientRect();
  return { viewport: { width: innerWidth, height: innerHeight }, header };
}
