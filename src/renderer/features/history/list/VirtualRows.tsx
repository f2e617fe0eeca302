import { type ComponentProps, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { type CalculateViewLocation, type ListItem, Virtuoso, type VirtuosoHandle } from 'react-virtuoso';
import { clamp } from '../../../base/values/clamp.ts';
import { ConversationRow } from './ConversationRow.tsx';
import { useHistoryControls } from './context.ts';
import { Heading } from './Heading.tsx';
import { conversationRowKey, findHeadings, type HistoryRow } from './rows.ts';
import { SortablePinnedRow } from './SortablePinnedRow.tsx';
import styles from './VirtualRows.module.css';

const ROW_HEIGHT_ESTIMATE_PX = 36;
const OVERSCAN_PX = 240;
const PAGE_ROWS = 10;
const STEPS: Record<string, number> = {
  ArrowDown: 1,
  ArrowUp: -1,
  PageDown: PAGE_ROWS,
  PageUp: -PAGE_ROWS,
  End: Number.POSITIVE_INFINITY,
  Home: Number.NEGATIVE_INFINITY,
};

/** Around the rows alone: a screen reader counts those that stand directly in it. */
const COMPONENTS = {
  // biome-ignore lint/a11y/useSemanticElements: the library puts wrappers into it
  List: ({ context: _, ...props }: ComponentProps<'div'> & { context?: unknown }) => <div role="list" {...props} />,
};

/**
 * Only the rows near the view exist. One chat is the stop for Tab, and the arrow keys reach the others. What others have
 * put among the rows has a stop of its own.
 */
export function VirtualRows({ rows, isDragEnabled }: { rows: HistoryRow[]; isDragEnabled: boolean }) {
  const list = useRef<VirtuosoHandle>(null);
  const drawn = useRef<ListItem<HistoryRow>[]>([]);
  const scrollTop = useRef(0);
  /** The row at the upper edge; nothing while the list is not scrolled. */
  const [topIndex, setTopIndex] = useState<number>();
  const [tabStopKey, setTabStopKey] = useState<string>();
  const wantsFocus = useRef<string>(undefined);

  const { openId } = useHistoryControls();
  const openIndex = openId ? rows.findIndex(({ key }) => key === conversationRowKey(openId)) : -1;
  const revealedId = useRef<string>(undefined);
  const [isMeasured, setMeasured] = useState(false);

  useEffect(() => {
    if (revealedId.current === openId || !isMeasured) return;
    revealedId.current = openIndex < 0 ? undefined : openId;
    if (openIndex < 0) return;
    // The list learns of new rows a frame after it is given them.
    requestAnimationFrame(() => list.current?.scrollIntoView({ index: openIndex, calculateViewLocation }));
  }, [openId, openIndex, isMeasured]);

  function followView(): void {
    const top = drawn.current.find(({ offset, size }) => offset + size > scrollTop.current);
    if (!top) return;
    setMeasured(true);
    setTopIndex(scrollTop.current > 0 ? top.index : undefined);
    const own = drawn.current.filter(({ data }) => data?.kind !== 'guest');
    const first = own.find(
      ({ data, offset, size }) => data?.kind === 'conversation' && offset + size > scrollTop.current,
    );
    setTabStopKey((key) => (own.some(({ data }) => data?.key === key) ? key : first?.data?.key));
    focusWhenDrawn();
  }

  function focusWhenDrawn(): void {
    const button = wantsFocus.current && document.getElementById(wantsFocus.current)?.querySelector('button');
    if (!button) return;
    wantsFocus.current = undefined;
    button.focus({ preventScroll: true });
  }

  function moveFocus(event: KeyboardEvent, from: number): void {
    const step = STEPS[event.key];
    // Keys pressed in a row's menu, or on its drag handle, are not meant for the list.
    if (
      !step ||
      !(event.target instanceof Element) ||
      !event.target.matches('[data-history-row] button:not([aria-roledescription])')
    )
      return;
    event.preventDefault();
    const index = clamp(from + step, 0, rows.length - 1);
    wantsFocus.current = rows[index]?.key;
    list.current?.scrollIntoView({ index, calculateViewLocation });
    focusWhenDrawn();
  }

  function drawRow(index: number, row: HistoryRow) {
    const tabIndex = row.key === tabStopKey ? 0 : -1;
    const Row = isDragEnabled && row.section === 'pinned' ? SortablePinnedRow : ConversationRow;
    return (
      // biome-ignore lint/a11y: hears the events of the buttons in it, and stands in a wrapper, where an <li> is none
      <div
        id={row.key}
        role="listitem"
        aria-setsize={rows.length}
        aria-posinset={index + 1}
        data-history-row={row.kind}
        className={styles.item}
        onFocus={() => setTabStopKey(row.key)}
        onKeyDown={(event) => moveFocus(event, index)}
      >
        {row.kind === 'guest' ? (
          row.draw(0)
        ) : row.kind === 'conversation' ? (
          <Row conversation={row.conversation} isIndented={Boolean(row.group)} tabIndex={tabIndex} />
        ) : (
          <Heading row={row} tabIndex={tabIndex} />
        )}
      </div>
    );
  }

  return (
    <div className={styles.frame}>
      <Virtuoso
        ref={list}
        className={styles.scroller}
        tabIndex={-1}
        components={COMPONENTS}
        data={rows}
        computeItemKey={(_, row) => row.key}
        defaultItemHeight={ROW_HEIGHT_ESTIMATE_PX}
        increaseViewportBy={OVERSCAN_PX}
        itemContent={drawRow}
        itemsRendered={(items) => {
          drawn.current = items;
          followView();
        }}
        onScroll={(event) => {
          scrollTop.current = event.currentTarget.scrollTop;
          followView();
        }}
      />
      {topIndex !== undefined && (
        // Copies for the pointer: the real ones have scrolled away, and may not exist.
        <div className={styles.sticky} aria-hidden onWheel={(event) => list.current?.scrollBy({ top: event.deltaY })}>
          {findHeadings(rows, topIndex).map((row) => (
            <Heading key={row.key} row={row} tabIndex={-1} />
          ))}
        </div>
      )}
    </div>
  );
}

/** Scrolls as little as possible, and keeps the row clear of the two headings that may stick above it. */
const calculateViewLocation: CalculateViewLocation = ({
  itemTop,
  itemBottom,
  viewportTop,
  viewportBottom,
  locationParams,
}) => {
  const clearance = 2 * (itemBottom - itemTop);
  if (itemTop - clearance < viewportTop) return { ...locationParams, align: 'start', offset: -clearance };
  return itemBottom > viewportBottom ? { ...locationParams, align: 'end' } : null;
};
