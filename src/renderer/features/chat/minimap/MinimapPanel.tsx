/*
 * Draws the list of a conversation's turns as a dialog, through a portal into the document body.
 * useTitleMinimap holds the state and handles the window's keys and presses; the component renders
 * what it returns. A typed keyword goes up to the parent through props and comes back through the
 * hook, normalized and with the turns that match it. The active turn is an index into that
 * filtered list, so the rows, the scrolling and the keys agree on one position.
 */
import { memo, useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { formatNumber } from '../../../base/language/format.ts';
import { splitAtKeyword } from '../../../base/values/text.ts';
import { KestSearchInput } from '../../../base/widgets/KestSearchInput.tsx';
import { EmptyState, FailedState, LoadingState } from '../../../base/widgets/states.tsx';
import styles from './MinimapPanel.module.css';
import { buildKeywordSnippet, type MinimapItem, matchesTurnNumber } from './turns.ts';
import { type OpenMinimap, useTitleMinimap } from './use-title-minimap.ts';

export function MinimapPanel(props: OpenMinimap) {
  const { t, i18n } = useTranslation();
  const minimap = useTitleMinimap(props);
  const { items, filteredItems, normalizedKeyword, isSearching, activeIndex } = minimap;
  const list = useRef<HTMLDivElement>(null);
  // The index is -1 while nothing is searched or found. The lookup then gives undefined, and no
  // row is marked.
  const activeItem = filteredItems[activeIndex];

  // An effect runs after the rows are updated, so data-active already sits on the new row. With
  // 'nearest' the list does not scroll when that row is already in full view.
  useEffect(() => {
    if (activeItem) list.current?.querySelector('[data-active]')?.scrollIntoView({ block: 'nearest' });
  }, [activeItem]);

  function renderCount(total: number) {
    // A keyword of spaces is normalized to nothing and gets the plain total. With a keyword that
    // finds 3 of 21 turns, the count reads 3/21.
    if (!normalizedKeyword)
      return <span className={styles.count}>{t('conversation.minimap.count', { count: total })}</span>;
    return (
      <span className={styles.count} data-found={filteredItems.length > 0} role="status">
        {[filteredItems.length, total].map((count) => formatNumber(count, i18n.language)).join('/')}
      </span>
    );
  }

  function renderList() {
    // The failure has to be tested first: items are missing after a failure too, and would show
    // the loading state for good.
    if (minimap.failure) return <FailedState error={minimap.failure} />;
    if (!items) return <LoadingState />;
    if (filteredItems.length === 0)
      return <EmptyState text={t(`conversation.minimap.${items.length > 0 ? 'noMatch' : 'empty'}`)} />;
    return filteredItems.map((item, index) => (
      <button
        key={item.messageId}
        type="button"
        className={styles.turn}
        data-active={item === activeItem || undefined}
        // Not on entering, which also happens when the arrow keys scroll a turn under the resting pointer.
        onMouseMove={() => minimap.setActiveIndex(index)}
        onFocus={() => minimap.setActiveIndex(index)}
        onClick={() => minimap.jumpToItem(item)}
      >
        <TurnLines item={item} keyword={normalizedKeyword} />
      </button>
    ));
  }

  return createPortal(
    <div
      ref={minimap.panel}
      className={styles.panel}
      style={minimap.place}
      role="dialog"
      aria-label={t('conversation.minimap.searchAria')}
      tabIndex={-1}
    >
      <div className={styles.header}>
        <KestSearchInput
          ref={minimap.input}
          className={styles.search}
          value={props.keyword}
          placeholder={isSearching ? undefined : t('conversation.minimap.searchHint')}
          allowClear={isSearching}
          inputProps={{ ...minimap.inputProps, 'aria-label': t('conversation.minimap.searchAria') }}
          onChange={props.onKeywordChange}
        />
        {items && renderCount(items.length)}
      </div>
      <div ref={list} className={styles.list}>
        {renderList()}
      </div>
    </div>,
    document.body,
  );
}

/**
 * Moving the active index renders the whole panel again, but filtering keeps the same item
 * objects, so memo spares the rows their snippets.
 */
const TurnLines = memo(function TurnLines({ item, keyword }: { item: MinimapItem; keyword: string }) {
  // The snippet is cut before it is split, so the found place lies within the shown part. Pieces
  // at odd places become bold: of three pieces, the one at place 1.
  const highlight = (text: string) =>
    [...splitAtKeyword(buildKeywordSnippet(text, keyword), keyword).entries()].map(([place, piece]) =>
      place % 2 === 0 ? piece : <strong key={place}>{piece}</strong>,
    );
  // A turn number that does not match gives undefined, which leaves the data-found attribute out
  // instead of setting it to "false".
  return (
    <>
      <bdi className={styles.number} dir="ltr" data-found={matchesTurnNumber(item.index, keyword) || undefined}>
        #{item.index}
      </bdi>
      <span className={styles.question}>
        Q: <bdi translate="no">{highlight(item.questionRaw)}</bdi>
      </span>
      {item.answerRaw && (
        <span className={styles.answer}>
          A: <bdi translate="no">{highlight(item.answerRaw)}</bdi>
        </span>
      )}
    </>
  );
});
