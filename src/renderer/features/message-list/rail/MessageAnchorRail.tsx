/*
 * Draws a vertical strip of ticks, one per question, beside the messages. The entries come from
 * the hook, and the geometry helpers turn the measured rail height and the number of entries into
 * the place of the search button, the height of the scrolling zone and the spot of each tick.
 * Scroll offset, pointer height and focused tick are the state from which each render works out
 * the active entry, the slice of ticks to draw and the place of the preview card. A click on a
 * tick, on the zone or on the card ends in the same jump message, sent with the conversation's id.
 */
import { Search } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { findDirection } from '../../../base/values/text.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { useOpenMessages } from '../../../state/messages/context.ts';
import { dispatchChatMessageJump, dispatchChatSearchPanelOpen } from '../../../state/messages/message-jump.ts';
import type { Rows } from '../../../state/messages/rows.ts';
import type { AnchorRailEntry } from './entries.ts';
import {
  cardTop,
  offsetShowing,
  RAIL_RESERVED_TOP,
  railSearchButtonTop,
  railViewportHeight,
  tickCenter,
  tickIndexAt,
  ticksHeight,
} from './geometry.ts';
import styles from './MessageAnchorRail.module.css';
import { useAnchorRailEntries } from './use-entries.ts';
import { useHeight } from './use-height.ts';

/**
 * Stands in until the card has been measured, since the card is not mounted before an entry is
 * active but needs a height to be centred on its tick.
 */
const RAIL_CARD_DEFAULT_HEIGHT = 96;
/** The widths of the tick pointed at and its neighbours. */
const TICK_WIDTHS = [26, 18, 12];
/** Only the ticks in view are drawn, and this many more at each end. */
const SPARE_TICKS = 10;

/** One tick for each of the user's questions: pointing previews it, a click jumps there. */
export function MessageAnchorRail({ rows }: { rows: Rows }) {
  // Measuring, scrolling and pointer state live in the inner component, so they exist only while
  // there are two entries or more and start afresh when the rail comes back.
  const entries = useAnchorRailEntries(rows);
  return entries.length < 2 ? null : <Rail entries={entries} />;
}

/**
 * Three coordinate systems meet here: the rail (search button, frame, card), the visible part of
 * the zone (pointer) and the full strip of ticks (tick centres). Adding `offset` goes from the
 * visible part to the strip, subtracting it goes back, and `top` leads from the frame to the rail.
 */
function Rail({ entries }: { entries: AnchorRailEntry[] }) {
  const { t } = useTranslation();
  const { conversationId } = useOpenMessages();
  const [railHeight, railRef] = useHeight(0);
  const [cardHeight, cardRef] = useHeight(RAIL_CARD_DEFAULT_HEIGHT);
  const zone = useRef<HTMLDivElement>(null);
  const preview = useRef<HTMLDivElement>(null);
  // Mirrors the zone's scrollTop. It is set from the scroll event alone, so scrolling by code and
  // by hand take the same path.
  const [offset, setOffset] = useState(0);
  // Measured from the top of the zone's visible part, not of the strip, so the active tick changes
  // by itself when the strip scrolls under a resting pointer.
  const [pointerY, setPointerY] = useState<number>();
  const [focused, setFocused] = useState<number>();

  const count = entries.length;
  // At most 20 ticks are visible, 230px. Before the first measurement the rail counts as 0px high
  // and so does this.
  const height = railViewportHeight(railHeight, count);
  // With a 400px rail and 5 entries the ticks take 50px, so the button sits at (400 - 38 - 50) / 2
  // = 156 and the ticks begin at 156 + 38 = 194.
  const searchTop = railSearchButtonTop(railHeight, count);
  const top = searchTop + RAIL_RESERVED_TOP;
  // The pointer wins over the keyboard focus. At pointerY 30 and offset 120 the strip is hit at
  // 150, and (150 - 1) / 12 rounds to tick 12.
  const active = pointerY === undefined ? focused : tickIndexAt(pointerY + offset, count);
  const activeEntry = active === undefined ? undefined : entries[active];
  // Serves twice: as the end of the drawn slice, and as the tick that Tab reaches while none has
  // the focus.
  const lastInView = tickIndexAt(offset + height, count);
  // With 100 entries scrolled to the end, the offset is 1190 - 230 = 960, the first tick in view
  // is 80 and drawing starts at 70.
  const firstDrawn = Math.max(0, tickIndexAt(offset, count) - SPARE_TICKS);

  // Shows the end of the strip, where the latest questions are, before the browser paints. It runs
  // again whenever an entry is added or the visible height changes, which also brings a strip that
  // was scrolled up back to its end.
  useLayoutEffect(() => {
    zone.current?.scrollTo({ top: ticksHeight(count) - height });
  }, [count, height]);

  function jumpTo(entry: AnchorRailEntry | undefined): void {
    // A click on the zone can come while no entry is active.
    if (entry)
      dispatchChatMessageJump({ conversation_id: conversationId, messageId: entry.messageId, msgId: entry.msgId });
  }

  function point({ clientY, currentTarget }: MouseEvent): void {
    // Taken from the zone that has the handler, not from the tick under the pointer, whose own top
    // would give a height within that tick.
    setPointerY(clientY - currentTarget.getBoundingClientRect().top);
  }

  /** The ticks and the card belong together: a way from one to the other keeps the entry. */
  function leave({ relatedTarget }: MouseEvent): void {
    // `relatedTarget` is what the pointer enters. It is null when the pointer leaves the window,
    // which counts as outside and drops the preview.
    const isInside = [zone, preview].some(
      ({ current }) => relatedTarget instanceof Node && current?.contains(relatedTarget),
    );
    if (!isInside) setPointerY(undefined);
  }

  function moveFocus(event: KeyboardEvent): void {
    if (focused === undefined || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return;
    // Otherwise the arrow key would scroll as well.
    event.preventDefault();
    // Not limited to the entries: at either end the lookup below finds no tick and the focus stays
    // where it is.
    const next = focused + (event.key === 'ArrowUp' ? -1 : 1);
    // The attribute counts from 1, hence `next + 1`. Only drawn ticks can be found, so the spare
    // ones let the focus step beyond the visible part. The browser's own scrolling is held back
    // because the tick's focus handler does it.
    zone.current?.querySelector<HTMLElement>(`[data-anchor-index="${next + 1}"]`)?.focus({ preventScroll: true });
  }

  // Only one tick at a time is a Tab stop, the focused one or else the last in view; the arrow
  // keys reach the others. Ticks more than two places from the active one find no entry in
  // TICK_WIDTHS and keep the width of the stylesheet.
  function renderTick(entry: AnchorRailEntry, index: number) {
    return (
      <button
        key={entry.messageId}
        type="button"
        className={styles.tick}
        style={{
          insetBlockStart: tickCenter(index),
          inlineSize: active === undefined ? undefined : TICK_WIDTHS[Math.abs(index - active)],
        }}
        tabIndex={index === (focused ?? lastInView) ? 0 : -1}
        aria-label={`${t('messages.anchorRail.tickAria', { index: index + 1 })}: ${entry.question}`}
        data-testid="message-anchor-tick"
        data-anchor-index={index + 1}
        data-anchor-active={index === active || undefined}
        onFocus={() => {
          setFocused(index);
          // Moves no further than needed: with 230px in view at offset 120, tick 5 begins at 60,
          // so the strip goes to 60, while a tick already in view leaves the offset alone.
          zone.current?.scrollTo({ top: offsetShowing(index, height, offset) });
        }}
        onBlur={() => setFocused(undefined)}
        onKeyDown={moveFocus}
        onClick={(event) => {
          // The zone around the ticks has a click handler too and would send a second jump.
          event.stopPropagation();
          jumpTo(entry);
        }}
      />
    );
  }

  // The strip keeps its full height although few ticks are drawn, so the scroll range stays right.
  // The marks for more ticks allow a pixel of slack, as scroll offsets can be fractions. The card
  // is placed in the rail's coordinates: with `top` 194, tick 2 and offset 0 its tick lies at 219,
  // and a card of 96px starts at 171.
  return (
    <nav
      ref={railRef}
      className={styles.rail}
      aria-label={t('messages.anchorRail.label')}
      data-testid="message-anchor-rail"
    >
      <div className={styles.search} style={{ insetBlockStart: searchTop }}>
        <IconButton
          icon={Search}
          size="small"
          label={t('messages.anchorRail.searchAria')}
          data-testid="message-anchor-rail-search"
          onClick={() => dispatchChatSearchPanelOpen({ conversation_id: conversationId })}
        />
      </div>
      <div className={styles.frame} style={{ insetBlockStart: top, blockSize: height }}>
        {offset > 1 && <span className={styles.moreUp} data-testid="message-anchor-rail-more-up" aria-hidden />}
        {/* biome-ignore lint/a11y: the zone only widens the ticks for the pointer; each tick is a button */}
        <div
          ref={zone}
          className={styles.zone}
          data-testid="message-anchor-rail-zone"
          data-scrollable={ticksHeight(count) > height || undefined}
          onMouseMove={point}
          onMouseLeave={leave}
          onMouseDown={(event) => event.preventDefault()}
          onScroll={({ currentTarget }) => setOffset(currentTarget.scrollTop)}
          onClick={() => jumpTo(activeEntry)}
        >
          <div className={styles.ticks} style={{ blockSize: ticksHeight(count) }}>
            {entries.slice(firstDrawn, lastInView + SPARE_TICKS).map((entry, at) => renderTick(entry, firstDrawn + at))}
          </div>
        </div>
        {offset + height < ticksHeight(count) - 1 && (
          <span className={styles.moreDown} data-testid="message-anchor-rail-more-down" aria-hidden />
        )}
      </div>
      {active !== undefined && activeEntry && (
        // biome-ignore lint/a11y/noStaticElementInteractions: it only widens the card up to the ticks for the pointer
        <div
          ref={preview}
          className={styles.preview}
          style={{ insetBlockStart: cardTop(top + tickCenter(active) - offset, cardHeight, railHeight) }}
          onMouseLeave={leave}
        >
          <button
            ref={cardRef}
            type="button"
            tabIndex={-1}
            className={styles.card}
            data-testid="message-anchor-preview"
            onClick={() => jumpTo(activeEntry)}
          >
            <span className={styles.question} dir={findDirection(activeEntry.question)}>
              {activeEntry.question}
            </span>
            {activeEntry.answer && (
              <span className={styles.answer} dir={findDirection(activeEntry.answer)}>
                {activeEntry.answer}
              </span>
            )}
          </button>
        </div>
      )}
    </nav>
  );
}
