/*
 * A dialog that searches messages while the user types. The text of the field is local state;
 * after a pause an effect hands it, trimmed, to a search store that belongs to this dialog, and
 * the state of that store decides what the body shows. Scrolling near the end asks the store for
 * the next page, and choosing a recent keyword fills the field, so it takes the same path as
 * typing. Closing only hides the modal at first; the owner is told through onClosed after the
 * modal has closed.
 */
import { SearchX } from 'lucide-react';
import { type KeyboardEvent, type UIEvent, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { MessageSearchHit } from '../../../../common/records/message.ts';
import { useStore } from '../../../base/react/store.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import { KestSearchInput } from '../../../base/widgets/KestSearchInput.tsx';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import { EmptyState, FailedState, LoadingState } from '../../../base/widgets/states.tsx';
import { createMessageSearch, getHitKey } from './message-search.ts';
import { readRecentKeywords } from './recent-keywords.ts';
import styles from './SearchDialog.module.css';
import { SearchHit } from './SearchHit.tsx';

const SEARCH_DEBOUNCE_MS = 250;
const LOAD_MORE_DISTANCE_PX = 48;
const FULL_HEIGHT = 'min(70vh, 720px)';
const MASK = { background: 'var(--conversation-search-mask-bg, rgb(0 0 0 / 35%))', backdropFilter: 'blur(2px)' };

export function SearchDialog({ onOpenHit, onClosed }: { onOpenHit(hit: MessageSearchHit): void; onClosed(): void }) {
  const { t } = useTranslation();
  const [isVisible, setVisible] = useState(true);
  const [text, setText] = useState('');
  // The function itself is the initialiser, so React creates the store when the dialog mounts and
  // keeps it for later renders. A newly mounted dialog starts with an empty search.
  const [search] = useState(createMessageSearch);
  const { keyword, hits, loadingPage, failure } = useStore(search);

  useEffect(() => {
    const typed = text.trim();
    // A space typed after a searched word changes the text but not the trimmed keyword, so no
    // request goes out. A hidden dialog starts no search either.
    if (!isVisible || typed === search.get().keyword) return;
    // Clearing the field does not wait for the pause, so the recent keywords come back without
    // delay.
    const timer = setTimeout(() => void search.search(typed), typed ? SEARCH_DEBOUNCE_MS : 0);
    // Each new text cancels the timer of the one before, so only the text that stands for the
    // whole pause is searched.
    return () => clearTimeout(timer);
  }, [text, isVisible, search]);

  function loadMoreNearEnd({ currentTarget: list }: UIEvent): void {
    // This is the distance still hidden below: with a scrollHeight of 2000 and a clientHeight of
    // 600, loading starts once scrollTop passes 1352. The scroll events that follow ask for
    // nothing more, because the store holds no next page while one is loading.
    if (list.scrollHeight - list.scrollTop - list.clientHeight < LOAD_MORE_DISTANCE_PX) void search.loadMore();
  }

  function drawBody() {
    // This is the keyword of the store, not the text of the field, so the recent keywords stay
    // visible during the first pause.
    if (!keyword) return <RecentKeywords onChoose={setText} />;
    // Must come before the test for no hits, since a failed first page also leaves the list empty.
    // A later page that fails sets no failure, and the hits stay.
    if (failure) return <FailedState error={failure.error} onRetry={() => search.search(keyword)} />;
    if (hits.length === 0) {
      // What nothing was found for may be the letters of a word that an input method has since put together.
      return loadingPage === 0 || text.trim() !== keyword ? (
        <LoadingState />
      ) : (
        <EmptyState icon={SearchX} text={t('conversation.historySearch.empty')} />
      );
    }
    return (
      // Each keyword's list starts at its top.
      <div key={keyword} className={styles.hits} onScroll={loadMoreNearEnd}>
        {hits.map((hit) => (
          <SearchHit key={getHitKey(hit)} hit={hit} keyword={keyword} onOpen={() => onOpenHit(hit)} />
        ))}
        {Boolean(loadingPage) && (
          <p className={styles.more} role="status">
            <Spinner size={14} />
            {t('conversation.historySearch.loadingMore')}
          </p>
        )}
      </div>
    );
  }

  return (
    <KestModal
      variant="standard"
      className="conversation-search-modal"
      visible={isVisible}
      header={{
        title: t('conversation.historySearch.title'),
        subtitle: t('conversation.historySearch.description'),
        showClose: true,
      }}
      footer={null}
      style={{
        width: 'min(700px, 100vw - 56px)',
        minHeight: 300,
        maxHeight: FULL_HEIGHT,
        height: hits.length > 0 || loadingPage === 0 ? FULL_HEIGHT : undefined,
      }}
      contentStyle={{ borderRadius: 24, padding: 0 }}
      maskStyle={MASK}
      onCancel={() => setVisible(false)}
      afterClose={onClosed}
    >
      <search className={styles.body} onKeyDown={moveFocus}>
        <KestSearchInput
          autoFocus
          className={styles.field}
          value={text}
          onChange={setText}
          placeholder={t('conversation.historySearch.placeholder')}
        />
        {drawBody()}
      </search>
    </KestModal>
  );
}

/**
 * The buttons carry data-search-stop, which is how moveFocus finds them. The stored keywords are
 * distinct, so each can serve as its own key.
 */
function RecentKeywords({ onChoose }: { onChoose(keyword: string): void }) {
  const { t } = useTranslation();
  return (
    <EmptyState text={t('conversation.historySearch.idle')}>
      <div className={styles.chips}>
        {readRecentKeywords().map((keyword) => (
          <button
            key={keyword}
            type="button"
            className={styles.chip}
            data-search-stop
            onClick={() => onChoose(keyword)}
          >
            <EllipsisText>{keyword}</EllipsisText>
          </button>
        ))}
      </div>
    </EmptyState>
  );
}

/** The arrow keys lead from the field through what is listed below it. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
  // The default is prevented even where there is no further stop, or the keys would also move the
  // caret or scroll the list.
  event.preventDefault();
  // The stops come in document order: the field first, then the chips or the hits, whichever the
  // body shows.
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, [data-search-stop]')];
  // From the field at index 0, the down key leads to 1, while the up key asks for -1, which is
  // undefined, so the focus stays. With no stop focused the index is -1, and the down key enters
  // at the first.
  stops[stops.findIndex((stop) => stop.matches(':focus')) + (event.key === 'ArrowDown' ? 1 : -1)]?.focus();
}
