/*
 * Shows the members' panes side by side in a row that scrolls sideways, with a button at each end
 * that hides something. The buttons do not scroll by themselves: they ask the parent to focus a
 * neighbouring member, and the new active slot comes back through the tabs and brings its pane
 * into view. A rising focus count repeats the scroll and the blink even when the active member
 * stays the same.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useEffect, useEffectEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { reducedMotion } from '../../../base/platform/media-query.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { type PaneSources, TeamMemberPane } from '../member/TeamMemberPane.tsx';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import styles from './layout.module.css';
import { useScrollEdges } from './use-scroll-edges.ts';

const BLINK = { keyframes: { opacity: [1, 0.35, 1] }, timing: { delay: 200, duration: 300 } };

interface ParallelPanesProps extends PaneSources {
  /** Rises whenever the user points a member out, whose pane then blinks. */
  focusCount: number;
  onFocusMember(slotId: string): void;
  onFullScreen(slotId: string): void;
}

export function ParallelPanes({ focusCount, onFocusMember, onFullScreen, ...sources }: ParallelPanesProps) {
  const { t } = useTranslation();
  const { assistants, activeSlotId } = useTeamTabs();
  const row = useRef<HTMLDivElement>(null);
  // The count makes the hook measure again when a pane is added or removed, which widens the
  // content but need not resize the row itself.
  const { hasBefore, hasAfter } = useScrollEdges(row, assistants.length);
  // It is -1 when no member is active, and the lookups below then find no pane. A pane must render
  // exactly one element for the index to match the row's children.
  const index = assistants.findIndex(({ slot_id }) => slot_id === activeSlotId);
  // A place outside the list falls back to the active slot. Back stops at the first pane, while
  // forward wraps: with three panes, (2 + 1) % 3 leads to place 0.
  const focusAt = (place: number) => onFocusMember(assistants[place]?.slot_id ?? activeSlotId);

  // An effect event reads the current index and member count without making them triggers, so a
  // plain change of tab does not blink.
  const blink = useEffectEvent(() => {
    if (assistants.length > 1 && !reducedMotion.get())
      row.current?.children[index]?.animate(BLINK.keyframes, BLINK.timing);
  });
  // This also runs on mount, so the active pane blinks when the row first appears.
  useEffect(() => blink(), [focusCount]);
  useEffect(() => {
    // No further than needed: a click into a pane makes it the active one, and it must not slide from under the pointer.
    row.current?.children[index]?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [index, focusCount]);

  return (
    <>
      <div ref={row} className={styles.row} data-many={assistants.length > 2}>
        {assistants.map((member) => (
          <TeamMemberPane
            key={member.slot_id}
            member={member}
            {...sources}
            onToggleFullScreen={() => onFullScreen(member.slot_id)}
          />
        ))}
      </div>
      {hasBefore && (
        <IconButton
          icon={ChevronLeft}
          isMirrored
          label={t('common.goBack')}
          className={styles.before}
          onClick={() => focusAt(Math.max(index - 1, 0))}
        />
      )}
      {hasAfter && (
        <IconButton
          icon={ChevronRight}
          isMirrored
          label={t('common.forward')}
          className={styles.after}
          onClick={() => focusAt((index + 1) % assistants.length)}
        />
      )}
    </>
  );
}
