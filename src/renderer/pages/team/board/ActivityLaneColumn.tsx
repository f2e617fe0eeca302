import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Virtuoso, type VirtuosoHandle } from 'react-virtuoso';
import type { TeamActivityItem } from '../../../../common/records/team.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import { toMemberStyle } from '../../../state/teams/conversation-color.ts';
import { TeamAgentIdentity } from '../member/TeamAgentIdentity.tsx';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import styles from './board.module.css';
import { ActivityMessageCard, ActivityTaskCard, Party } from './cards.tsx';
import { keyOf } from './items.ts';

const CARD_HEIGHT_ESTIMATE_PX = 104;

interface ActivityLaneColumnProps {
  id: string;
  items: TeamActivityItem[];
  highlightedId: string | undefined;
  isLoadingMore: boolean;
  /** Absent while no further page can be asked for. */
  onLoadMore?(): void;
}

export function ActivityLaneColumn({ id, items, highlightedId, isLoadingMore, onLoadMore }: ActivityLaneColumnProps) {
  const { t, i18n } = useTranslation();
  const { assistants, colorOf } = useTeamTabs();
  const member = assistants.find(({ slot_id }) => slot_id === id);
  const lane = useRef<HTMLElement>(null);
  const list = useRef<VirtuosoHandle>(null);
  const [lastDrawn, setLastDrawn] = useState(-1);
  const name = member?.assistant_name ?? t('team.activity.fallbackLane');
  const highlighted = items.findIndex((item) => item.kind === 'task' && item.task.id === highlightedId);

  // Again after every page, which may have brought nothing for this lane.
  const isAtEnd = items.length > 0 && lastDrawn >= items.length - 1;
  useEffect(() => void (isAtEnd && onLoadMore?.()), [isAtEnd, onLoadMore, items]);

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
        <span className={styles.end}>{isLoadingMore && isAtEnd && <Spinner size={12} />}</span>
        {formatNumber(items.length, i18n.language)}
      </header>
      {items.length === 0 ? (
        <p className={styles.empty}>{t('team.activity.empty')}</p>
      ) : (
        <Virtuoso
          ref={list}
          data={items}
          computeItemKey={(_, item) => keyOf(item)}
          defaultItemHeight={CARD_HEIGHT_ESTIMATE_PX}
          rangeChanged={({ endIndex }) => setLastDrawn(endIndex)}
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
