/*
 * Turns a team's messages and tasks into the lanes of the board. The text of saved controls is
 * parsed into checked values, and these decide which items pass and which lanes appear. Items are
 * filtered, sorted by one comparison, grouped by owner and laid out in member order. The feed uses
 * the same keys and the same comparison, so its idea of an item's place agrees with what is shown
 * here. Everything is a pure function without shared state.
 */
import { TEAM_EVERYONE_ID, type TeamActivityItem, type TeamMailboxMessage } from '../../../../common/records/team.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';

/** For whatever belongs to no present member. */
export const ACTIVITY_FALLBACK_LANE = '__activity_fallback__';

export interface ActivityControls {
  sortDirection: 'desc' | 'asc';
  contentFilter: 'all' | 'messages' | 'tasks';
  /** Lanes; none means all. */
  selectedMembers: string[];
  showSystemMessages: boolean;
  showTerminalTasks: boolean;
}

export const recordOf = (item: TeamActivityItem) => (item.kind === 'task' ? item.task : item.message);
/**
 * The kind is part of the key because a task and a message may carry the same id: "task:7" and
 * "message:7" stay apart in one map.
 */
export const keyOf = (item: TeamActivityItem) => `${item.kind}:${recordOf(item).id}`;

/**
 * Accepts missing or malformed text and falls back field by field. Selected lanes are filtered out
 * of the known ones, so they follow member order and departed members drop out: slots a, b with a
 * stored b, x, a give a, b. If nothing is left, the empty list means all lanes.
 */
export function parseActivityControls(text: string | undefined, slotIds: readonly string[]): ActivityControls {
  const parsed = parseJson(text ?? '');
  const { sortDirection, contentFilter, selectedMembers, ...switches } = isRecord(parsed) ? parsed : {};
  const selected = Array.isArray(selectedMembers) ? selectedMembers : [];
  return {
    sortDirection: sortDirection === 'asc' ? 'asc' : 'desc',
    contentFilter: contentFilter === 'messages' || contentFilter === 'tasks' ? contentFilter : 'all',
    selectedMembers: [...slotIds, ACTIVITY_FALLBACK_LANE].filter((id) => selected.includes(id)),
    showSystemMessages: switches.showSystemMessages === true,
    showTerminalTasks: switches.showTerminalTasks === true,
  };
}

export function isSystemMessage({ msg_type }: TeamMailboxMessage): boolean {
  return msg_type === 'idle_notification' || msg_type === 'shutdown_request';
}

/** Oldest first. */
export function compareItems(a: TeamActivityItem, b: TeamActivityItem): number {
  const [one, other] = [recordOf(a), recordOf(b)];
  // The id decides when the times are equal, so two different records of one kind never tie and
  // their order does not depend on arrival.
  return one.created_at - other.created_at || Number(one.id > other.id) - Number(one.id < other.id);
}

/** The lanes that are shown, in order, each with what the controls let through. */
export function buildLanes(items: Iterable<TeamActivityItem>, slotIds: readonly string[], controls: ActivityControls) {
  const { selectedMembers, sortDirection } = controls;
  const shown = [...items].filter((item) => isShown(item, controls)).sort(compareItems);
  // Reversing after the sort makes the descending order an exact mirror, ties included.
  if (sortDirection === 'desc') shown.reverse();
  // Grouping keeps the sorted order inside each lane. Items without an owner, or whose owner has
  // left, go to the fallback lane.
  const byLane = Map.groupBy(shown, (item) => {
    const id = ownerOf(item);
    return id && slotIds.includes(id) ? id : ACTIVITY_FALLBACK_LANE;
  });
  // A member's lane is there even when empty, the fallback lane only when something is in it.
  return [...slotIds, ...(byLane.has(ACTIVITY_FALLBACK_LANE) ? [ACTIVITY_FALLBACK_LANE] : [])]
    .filter((id) => selectedMembers.length === 0 || selectedMembers.includes(id))
    .map((id) => ({ id, items: byLane.get(id) ?? [] }));
}

export function formatActivityTime(timeMs: number, now: Date): { label: string; full: string } {
  const time = new Date(timeMs);
  // toISOString prints UTC, so the offset is taken off first to get local wall-clock time. At
  // UTC+2 the offset is -120 minutes, which adds 7,200,000 ms. An invalid time throws here.
  const full = new Date(timeMs - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 19).replace('T', ' ');
  // Offsets into "YYYY-MM-DD hh:mm:ss": 11 leaves "hh:mm" for today, 5 leaves "MM-DD hh:mm" for
  // this year, 0 keeps the year.
  const start = time.toDateString() === now.toDateString() ? 11 : time.getFullYear() === now.getFullYear() ? 5 : 0;
  return { label: full.slice(start, 16), full };
}

/**
 * A message to everyone has no single receiver, so it goes to its sender's lane.
 */
function ownerOf(item: TeamActivityItem): string | undefined {
  if (item.kind === 'task') return item.task.owner;
  return item.message.to_agent_id === TEAM_EVERYONE_ID ? item.message.from_agent_id : item.message.to_agent_id;
}

function isShown(item: TeamActivityItem, { contentFilter, showSystemMessages, showTerminalTasks }: ActivityControls) {
  if (item.kind === 'message')
    return contentFilter !== 'tasks' && (showSystemMessages || !isSystemMessage(item.message));
  return contentFilter !== 'messages' && (showTerminalTasks || !['completed', 'deleted'].includes(item.task.status));
}
