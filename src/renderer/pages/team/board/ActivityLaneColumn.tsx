/*
 * Draws one lane of the activity board as a virtual list of cards, under a header with the
 * member's name and the number of loaded items. The list reports which range it has drawn, and
 * reaching the end of a scrolled lane asks the parent for the next page. The parent also names a
 * highlighted task, and the lane that holds it scrolls itself and then the card into view.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Virtuoso, type VirtuosoHandle } from 'react-virtuoso';
import type { TeamActivityItem } from '../../../../common/records/team.ts';
import { Button } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { toMemberStyle } from '../../../state/teams/conversation-color.ts';
import { TeamAgentIdentity } from '../member/TeamAgentIdentity.tsx';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import styles from './board.module.css';
import { ActivityMessageCard, ActivityTaskCard, Party } from './cards.tsx';
import { keyOf } from './items.ts';

/**
 * Serves both as the list's height for cards not yet measured and to count the cards of the first
 * render: a window 900 px high gets 9, as 900 / 104 is 8.65, or fewer if the lane has fewer.
 */
const CARD_HEIGHT_ESTIMATE_PX = 104;

/** Outside the view, since a new component at each render would lose its focus. */
const LIST_PARTS = { Footer: ({ context }: { context?: ReactNode }) => context };

interface ActivityLaneColumnProps {
  id: string;
  items: TeamActivityItem[];
  /**
   * The id of a task. All lanes get it, and those without the task ignore it.
   */
  highlightedId: string | undefined;
  isLoadingMore: boolean;
  /** Absent when there is no further page. */
  onLoadMore?(): void;
}

export function ActivityLaneColumn({ id, items, highlightedId, isLoadingMore, onLoadMore }: ActivityLaneColumnProps) {
  const { t, i18n } = useTranslation();
  const { assistants, colorOf } = useTeamTabs();
  // Undefined for the fallback lane, whose id belongs to no assistant. Name and header then take
  // their other form.
  const member = assistants.find(({ slot_id }) => slot_id === id);
  const lane = useRef<HTMLElement>(null);
  const list = useRef<VirtuosoHandle>(null);
  // An end of -1 stands for nothing drawn yet. The start of 0 keeps isAtEnd false until the list
  // has reported a scrolled range.
  const [drawn, setDrawn] = useState({ startIndex: 0, endIndex: -1 });
  // Without it the list would measure its place for some frames before it draws the first card.
  const firstCount = Math.min(items.length, Math.ceil(innerHeight / CARD_HEIGHT_ESTIMATE_PX));
  const name = member?.assistant_name ?? t('team.activity.fallbackLane');
  // Gives -1 when nothing is highlighted or the task is in another lane.
  const highlighted = items.findIndex((item) => item.kind === 'task' && item.task.id === highlightedId);

  // The end of a short lane is always in view. It has a button, or one quiet member would load the team's whole history.
  const isAtEnd = drawn.startIndex > 0 && drawn.endIndex >= items.length - 1;
  // Reads the latest onLoadMore without being a dependency of the effect. Otherwise a new callback
  // would ask for another page while the lane merely rests at its end.
  const loadNext = useEffectEvent(() => onLoadMore?.());
  // Runs when isAtEnd turns true. With 30 items that is once index 29 is drawn; 10 more make it
  // false again, so the next end counts anew. A page that adds nothing to this lane leaves it true
  // and asks for no other.
  useEffect(() => void (isAtEnd && loadNext()), [isAtEnd]);
  const more = onLoadMore && (
    <Button size="small" type="text" block loading={isLoadingMore} onClick={onLoadMore}>
      {t('settings.archived.loadMore')}
    </Button>
  );

  // Two scrolls are needed: the lane may lie outside the board, and the card outside the part of
  // the lane that is drawn. The list can scroll to an index whose card is not on the page yet.
  useEffect(() => {
    if (highlighted < 0) return;
    lane.current?.scrollIntoView({ block: 'nearest', inline: 'center' });
    list.current?.scrollToIndex({ index: highlighted, align: 'center', behavior: 'smooth' });
  }, [highlighted]);

  return (
    <section ref={lane} className={styles.lane} aria-label={name}>
      <header className={styles.laneHeader} style={toMemberStyle(member && colorOf(id))}>
        {member ? (
          <TeamAgentIdentity member={member} hasCrown={false} />
        ) : (
          <Party name={name} color="var(--text-disabled)" />
        )}
        <span className={styles.end}>{formatNumber(items.length, i18n.language)}</span>
      </header>
      {items.length === 0 ? (
        <div className={styles.empty}>
          <p>{t('team.activity.empty')}</p>
          {more}
        </div>
      ) : (
        <Virtuoso
          ref={list}
          data={items}
          computeItemKey={(_, item) => keyOf(item)}
          defaultItemHeight={CARD_HEIGHT_ESTIMATE_PX}
          initialItemCount={firstCount}
          rangeChanged={setDrawn}
          context={more}
          components={LIST_PARTS}
          itemContent={(index, item) => (
            <div className={styles.slot}>
              <article className={styles.card} data-kind={item.kind} data-highlighted={index === highlighted}>
                {item.kind === 'task' ? (
                  <ActivityTaskCard task={item.task} />
                ) : (
                  <ActivityMessageCard message={item.message} />
                )}
              </article>
            </div>
          )}
        />
      )}
    </section>
  );
}
