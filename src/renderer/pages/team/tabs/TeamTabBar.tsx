/*
 * Lays out the members' tabs in a scrolling strip, with the button for a new member behind it. The
 * order comes from the tabs context, and a finished drag goes back there through
 * `reorderAssistants`. Renaming, removing and adding go to `membership`, and the warmup decides
 * what is locked or marked as failed.
 */
import { closestCenter, DndContext, KeyboardSensor, PointerSensor, useSensor, useSensors } from '@dnd-kit/core';
import { horizontalListSortingStrategy, SortableContext, sortableKeyboardCoordinates } from '@dnd-kit/sortable';
import { useRef } from 'react';
import { useScrollEdges } from '../layout/use-scroll-edges.ts';
import type { TeamMembership } from '../session/use-membership.ts';
import type { TeamWarmup } from '../session/use-warmup.ts';
import { TeamAddMemberPanel } from './TeamAddMemberPanel.tsx';
import { TeamMemberTab } from './TeamMemberTab.tsx';
import styles from './tabs.module.css';
import { useTeamTabs } from './team-tabs.ts';

/** A shorter movement stays a click. */
const POINTER_OPTIONS = { activationConstraint: { distance: 8 } };
/**
 * Arrow keys then move a tab from one sortable place to the next, not by a fixed distance.
 */
const KEYBOARD_OPTIONS = { coordinateGetter: sortableKeyboardCoordinates };

interface TeamTabBarProps {
  membership: TeamMembership;
  warmup: TeamWarmup;
  /**
   * The bar doesn't switch tabs itself, it only tells which one was clicked.
   */
  onTabClick(slotId: string): void;
}

export function TeamTabBar({ membership, warmup: { phase, runtimeStatus }, onTabClick }: TeamTabBarProps) {
  const { assistants, teammateIds, reorderAssistants } = useTeamTabs();
  const strip = useRef<HTMLDivElement>(null);
  const { hasBefore, hasAfter } = useScrollEdges(strip, assistants.length);
  const sensors = useSensors(useSensor(PointerSensor, POINTER_OPTIONS), useSensor(KeyboardSensor, KEYBOARD_OPTIONS));
  // Locks renaming, removing and adding. Dragging stays possible, as it changes only the order
  // kept in this window's storage.
  const isWarming = phase === 'warming';
  // Stands below the hooks, which React needs in the same order at each render.
  if (assistants.length === 0) return null;

  // The sortable list holds the teammates alone, though the leader's tab is drawn among them. A
  // failed report can outlast the failure, so a tab is marked only while the phase is `error` too.
  // The panel's key changes when the warmup starts or ends, which mounts it anew and drops its
  // pending state.
  return (
    <div className={styles.bar} data-testid="team-tab-bar">
      <DndContext
        sensors={sensors}
        collisionDetection={closestCenter}
        onDragEnd={({ active, over }) => over && reorderAssistants(String(active.id), String(over.id))}
      >
        <div ref={strip} className={styles.strip} data-fades-start={hasBefore} data-fades-end={hasAfter}>
          <SortableContext items={teammateIds} strategy={horizontalListSortingStrategy}>
            {assistants.map((member) => (
              <TeamMemberTab
                key={member.slot_id}
                member={member}
                status={membership.statusOf(member)}
                warmupFailed={phase === 'error' && runtimeStatus[member.slot_id]?.status === 'failed'}
                onSwitch={() => onTabClick(member.slot_id)}
                isLocked={isWarming}
                onRename={(name) => membership.renameAssistant(member.slot_id, name)}
                onRemove={() => membership.removeAssistant(member)}
              />
            ))}
          </SortableContext>
        </div>
      </DndContext>
      <TeamAddMemberPanel key={String(isWarming)} disabled={isWarming} addAssistant={membership.addAssistant} />
    </div>
  );
}
