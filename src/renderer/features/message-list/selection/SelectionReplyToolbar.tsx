/*
 * Offers actions on text selected in the message list. Listeners on the document watch for the end
 * of a press, wait briefly and read the selection into one state value, which holds all that the
 * toolbar needs; without it nothing is drawn. A press elsewhere, Escape or a scroll that moves the
 * list clears that value. Each button clears the selection and the state first and then runs its
 * action on the values taken earlier.
 */
import { ExternalLink, Globe, Reply } from 'lucide-react';
import { type MouseEvent, type RefObject, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { openExternalUrl } from '../../../base/platform/external-link.ts';
import { ToolbarButton } from '../../../base/widgets/toolbar.tsx';
import { eventBus } from '../../../state/events/event-bus.ts';
import { useOpenMessages } from '../../../state/messages/context.ts';
import { displayItemKey } from '../../../state/messages/display-item.ts';
import { openBrowserTab } from '../../../state/preview-tabs/operations.ts';
import { useHasPreview } from '../../../state/preview-tabs/store.ts';
import { showFormulaSources } from '../../markdown/formula-sources.ts';
import { resolveSelectedUrl } from '../../text-selection/selected-url.ts';
import styles from './SelectionReplyToolbar.module.css';
import { findMessageRowElement, findSelection, getRowId, placeToolbar } from './selection.ts';

// A click on selected text clears the selection only after the button is up.
const SETTLE_MS = 20;
/**
 * Counted from the last scroll event, as each new one starts the wait again.
 */
const SCROLL_REST_MS = 100;

/**
 * Copied out when the selection is read, so the actions still have their text and row after the
 * selection itself is gone.
 */
interface Selected {
  /**
   * In window coordinates, with `left` as the centre. A selection from 30 to 50 has no room above
   * (30 - 32 - 8 = -10), so the toolbar goes to 50 + 8 = 58.
   */
  place: { top: number; left: number };
  text: string;
  rowId: string;
  /**
   * Set when the selection resolves to an address; the two buttons that open it depend on it.
   */
  url: string | undefined;
}

/** Appears over text that is selected in a row of this list: to quote it, or to open it when it is an address. */
export function SelectionReplyToolbar({ list }: { list: RefObject<HTMLElement | null> }) {
  const { t } = useTranslation();
  const { conversationId, store } = useOpenMessages();
  const hasPreview = useHasPreview();
  const toolbar = useRef<HTMLDivElement>(null);
  const [selected, setSelected] = useState<Selected>();

  // The timers and the toolbar test are shared by all the handlers and live as long as the
  // listeners do.
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    let settleTimer: number | undefined;
    let scrollTimer: number | undefined;
    // Goes by the event's path, and while no toolbar is shown every event is outside.
    const isOutside = (event: Event) => !toolbar.current || !event.composedPath().includes(toolbar.current);
    const hide = () => setSelected(undefined);

    function onMouseUp(event: globalThis.MouseEvent): void {
      // The first element of the path is the innermost one, even in an open shadow root, where
      // `event.target` would name the host. It is read here because the path is empty once the
      // event has been dispatched, thus also when the timer fires.
      const [target] = event.composedPath();
      if (event.button !== 0 || !isOutside(event)) return;
      // A drag past the list's edge has scrolled it, which must not hide what is about to be shown.
      clearTimeout(scrollTimer);
      // The result may be undefined, which hides a toolbar that is still shown.
      settleTimer = window.setTimeout(() => setSelected(readSelection(target, list.current)), SETTLE_MS);
    }
    function onScroll({ target }: Event): void {
      // A chat that streams beside this one scrolls all the time.
      if (target instanceof Node && !target.contains(list.current) && !list.current?.contains(target)) return;
      // Hides once the scrolling has rested, not at its first event.
      clearTimeout(scrollTimer);
      scrollTimer = window.setTimeout(hide, SCROLL_REST_MS);
    }

    document.addEventListener('mouseup', onMouseUp, { signal });
    document.addEventListener('mousedown', (event) => isOutside(event) && hide(), { signal });
    document.addEventListener('keydown', ({ key }) => key === 'Escape' && hide(), { signal });
    // Scroll events of elements do not bubble, so only the capture phase brings them to the
    // document.
    document.addEventListener('scroll', onScroll, { signal, capture: true });
    return () => {
      // Removes all four listeners at once. The timers are not tied to the signal and have to be
      // cleared one by one.
      listening.abort();
      clearTimeout(settleTimer);
      clearTimeout(scrollTimer);
    };
  }, [list]);

  if (!selected) return null;
  const { place, text, rowId, url } = selected;

  // On the press, and cancelled: a click would come after the selection has gone.
  const onPress = (action: () => void) => (event: MouseEvent) => {
    event.preventDefault();
    // The release of the button follows when the toolbar is already gone, so it counts as outside
    // and reads the selection again. Ranges left in place would bring the toolbar back.
    document.getSelection()?.removeAllRanges();
    setSelected(undefined);
    action();
  };

  function reply(): void {
    // The row may have left the store since the selection was made. The quote then falls back to
    // the id from the element and to the left side.
    const row = store.snapshot().find((each) => displayItemKey(each) === rowId);
    const quote = { messageId: row?.id ?? rowId, content: text, position: row?.position ?? 'left' };
    eventBus.emit('sendbox.reply', quote, conversationId);
  }

  // Takes the rejection here, since the button's handler does not wait for the promise.
  const openOutside = (address: string) =>
    openExternalUrl(address).catch((error: unknown) =>
      console.error('[SelectionReplyToolbar] Failed to open a link:', error),
    );

  return createPortal(
    <div ref={toolbar} className={styles.toolbar} style={place} role="toolbar" data-testid="selection-reply-toolbar">
      <ToolbarButton icon={Reply} onMouseDown={onPress(reply)}>
        {t('common.reply')}
      </ToolbarButton>
      {url && hasPreview && (
        <ToolbarButton icon={Globe} onMouseDown={onPress(() => openBrowserTab(url))}>
          {t('common.openInBuiltinBrowser')}
        </ToolbarButton>
      )}
      {url && (
        <ToolbarButton icon={ExternalLink} onMouseDown={onPress(() => openOutside(url))}>
          {t('common.openInSystemBrowser')}
        </ToolbarButton>
      )}
    </div>,
    document.body,
  );
}

function readSelection(target: EventTarget | undefined, list: HTMLElement | null): Selected | undefined {
  const selection = findSelection(target);
  // A selection of nothing but white space counts as none.
  const row = selection?.toString().trim() ? findMessageRowElement(selection) : undefined;
  // A team's page has several lists.
  if (!selection || !row || !list?.contains(row)) return undefined;
  // The order matters: the text is read between the two calls, and the change is undone before the
  // selection is measured for the toolbar's place.
  const hideFormulaSources = showFormulaSources(selection);
  const text = selection.toString().trim();
  hideFormulaSources();
  return {
    place: placeToolbar(selection.getRangeAt(0).getBoundingClientRect(), innerWidth),
    text,
    rowId: getRowId(row),
    url: resolveSelectedUrl(text, selection.anchorNode, selection.focusNode),
  };
}
