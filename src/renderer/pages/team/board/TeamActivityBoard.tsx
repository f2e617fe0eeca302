/*
 * Shows a team's activity as a lane for each chosen member, under a bar of controls kept in local
 * storage. The controls steer the feed and also how its items are split into lanes, so a change
 * passes through both. The lanes share one feed and its paging: a page asked for by one can fill
 * others. Through the context, cards look up blocking tasks and have them highlighted in whatever
 * lane shows them.
 */
import { useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { readStored, writeStored } from '../../../base/platform/local-storage.ts';
import { FailedState, LoadingState } from '../../../base/widgets/states.tsx';
import { TEAM_STORAGE_PREFIXES } from '../../../state/teams/storage.ts';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import { ActivityControlBar } from './ActivityControlBar.tsx';
import { ActivityLaneColumn } from './ActivityLaneColumn.tsx';
import styles from './board.module.css';
import { type ActivityControls, buildLanes, parseActivityControls } from './items.ts';
import { type FeedKeeper, TeamActivityContext, useTaskBlockerResolver, useTeamActivityFeed } from './use-activity.ts';

const HIGHLIGHT_MS = 1_500;

export function TeamActivityBoard({ feeds }: { feeds: FeedKeeper }) {
  const { t } = useTranslation();
  const { team_id, assistants } = useTeamTabs();
  const slotIds = useMemo(() => assistants.map(({ slot_id }) => slot_id), [assistants]);
  const storageKey = TEAM_STORAGE_PREFIXES.activityControls + team_id;
  // Read on the first render alone, so the stored controls of another team come in only with a new
  // mount. The slots are passed to drop members who are no longer in the team.
  const [controls, setControls] = useState(() => parseActivityControls(readStored(storageKey), slotIds));
  const { items, paging, isLoading, error, loadMore } = useTeamActivityFeed(feeds, controls);
  const resolve = useTaskBlockerResolver(team_id, items);
  const lanes = useMemo(() => buildLanes(items.values(), slotIds, controls), [items, slotIds, controls]);
  const [highlightedId, setHighlightedId] = useState<string>();
  // Undefined before the first page as well as after the last, which takes the button and the
  // loading at the end away from all lanes.
  const onLoadMore = paging?.has_more ? loadMore : undefined;

  // When the filters hide all that is loaded, no lane has an end that could ask for more.
  const isBare = lanes.every((lane) => lane.items.length === 0);
  // Depends on paging too, since isBare stays true when a page brings nothing that the filters let
  // through. The effect then asks again, until something shows or there are no more pages.
  useEffect(() => void (isBare && onLoadMore?.()), [isBare, onLoadMore, paging]);

  // Choosing another task clears the running timer, so the new highlight gets its full time.
  useEffect(() => {
    if (!highlightedId) return;
    const timer = setTimeout(() => setHighlightedId(undefined), HIGHLIGHT_MS);
    return () => clearTimeout(timer);
  }, [highlightedId]);

  function changeControls(next: ActivityControls): void {
    setControls(next);
    writeStored(storageKey, JSON.stringify(next));
  }

  // Looks through the filtered lanes, not the loaded items, as a hidden task cannot be scrolled
  // to. The chip that calls it opens its popover when this returns false.
  function highlightTask(id: string): boolean {
    const isShown = lanes.some((lane) => lane.items.some((item) => item.kind === 'task' && item.task.id === id));
    if (isShown) setHighlightedId(id);
    return isShown;
  }

  return (
    <div className={styles.board} data-testid="team-board">
      <ActivityControlBar value={controls} onChange={changeControls} />
      {!paging &&
        (error ? <FailedState title={t('common.failed')} error={error} onRetry={loadMore} /> : <LoadingState />)}
      {paging && (
        <TeamActivityContext value={{ resolve, highlightTask }}>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: empty lanes hold nothing else to scroll them with */}
          <section className={styles.lanes} tabIndex={0} aria-label={t('team.view.board')}>
            {lanes.map((lane) => (
              <ActivityLaneColumn
                key={lane.id}
                {...lane}
                {...{ highlightedId, onLoadMore }}
                isLoadingMore={isLoading}
              />
            ))}
          </section>
        </TeamActivityContext>
      )}
    </div>
  );
}
