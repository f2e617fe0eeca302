/*
 * Turns the flat list of conversations into what the sider draws: pinned chats in one list, and
 * the rest in a timeline of folders and single chats. Team conversations are dropped first, then
 * pinned ones are split off, so a pinned chat does not appear in its folder as well. The timeline
 * mixes folders and singles by time, but splitTimeline separates them again for display. The list
 * of visible ids relies on that same split, which keeps it in step with the rows.
 */
import type { Conversation } from '../../../common/records/conversation.ts';
import { getConversationActivityTime } from '../../state/conversations/activity-time.ts';
import { isTeamConversation } from '../../state/conversations/conversation-list.ts';
import { getPathBaseName } from '../../state/files/file-names.ts';
import { readWorkspaceUpdateTimes } from './workspace-times.ts';

export interface WorkspaceGroup {
  /** The folder's path, which is also the group's key. */
  workspace: string;
  display_name: string;
  /** Newest first. */
  conversations: Conversation[];
}

export type TimelineItem =
  | { type: 'conversation'; time: number; conversation: Conversation }
  | { type: 'workspace'; time: number; workspaceGroup: WorkspaceGroup };

export interface TimelineSection {
  /** The section's title. */
  timeline: string;
  items: TimelineItem[];
}

export interface GroupedHistory {
  pinnedConversations: Conversation[];
  timelineSections: TimelineSection[];
}

type Translate = (key: 'conversation.history.recents') => string;

/** The history as the sider shows it. Conversations of team members belong to their teams. */
export function groupConversationHistory(conversations: readonly Conversation[], translate: Translate): GroupedHistory {
  // Filtering makes new arrays, so the sort in place below leaves the caller's list as it was.
  const own = conversations.filter((conversation) => !isTeamConversation(conversation));
  return {
    pinnedConversations: own.filter(isConversationPinned).sort(comparePinned),
    timelineSections: groupConversationTimeline(
      own.filter((conversation) => !isConversationPinned(conversation)),
      translate,
    ),
  };
}

export function groupConversationTimeline(
  conversations: readonly Conversation[],
  translate: Translate,
): TimelineSection[] {
  const folders = new Map<string, Conversation[]>();
  const singles: TimelineItem[] = [];
  for (const conversation of conversations) {
    const { workspace, custom_workspace } = conversation.extra;
    // A path alone does not make a folder: without custom_workspace the chat stays single.
    if (!custom_workspace || !workspace) {
      singles.push({ type: 'conversation', time: getConversationActivityTime(conversation), conversation });
    } else if (!folders.get(workspace)?.push(conversation)) {
      folders.set(workspace, [conversation]);
    }
  }

  const updateTimes = readWorkspaceUpdateTimes();
  const groups = [...folders].map(([workspace, members]) =>
    toGroupItem(workspace, members, updateTimes.get(workspace)),
  );
  // The sort is stable, so at equal times folders stand before single chats.
  const items = [...groups, ...singles].sort((a, b) => b.time - a.time);
  // There is one section at most, and none for an empty timeline.
  return items.length > 0 ? [{ timeline: translate('conversation.history.recents'), items }] : [];
}

export function isConversationPinned({ extra }: Conversation): boolean {
  return Boolean(extra.pinned);
}

/**
 * Zero and negative numbers are valid keys, so callers must compare with undefined rather than
 * test for truth.
 */
export function getConversationSortOrder({ extra }: Conversation): number | undefined {
  return typeof extra.sortOrder === 'number' ? extra.sortOrder : undefined;
}

/** In the order in which the sider shows them; a closed group hides its conversations unless the sider is collapsed. */
export function getVisibleConversationIds({
  pinnedConversations,
  timelineSections,
  expandedWorkspaces,
  siderCollapsed,
}: GroupedHistory & { expandedWorkspaces: readonly string[]; siderCollapsed: boolean }): string[] {
  // Folders precede singles here whatever their times: a single chat at 50 still follows a folder
  // at 30.
  const { groups, singles } = splitTimeline(timelineSections);
  const inProjects = groups.flatMap(({ workspace, conversations }) =>
    siderCollapsed || expandedWorkspaces.includes(workspace) ? conversations : [],
  );
  return [...pinnedConversations, ...inProjects, ...singles].map(({ id }) => id);
}

/** The sider shows the folders in one section, and the other conversations in the next. */
export function splitTimeline(timelineSections: readonly TimelineSection[]) {
  const items = timelineSections.flatMap((section) => section.items);
  return {
    groups: items.flatMap((item) => (item.type === 'workspace' ? item.workspaceGroup : [])),
    singles: items.flatMap((item) => (item.type === 'conversation' ? item.conversation : [])),
  };
}

/**
 * A folder without a stored time counts as 0, so its newest chat decides. With a stored time of 40
 * and a newest chat at 30, the folder sorts at 40.
 */
function toGroupItem(workspace: string, members: Conversation[], updateTime = 0): TimelineItem {
  const conversations = members.toSorted((a, b) => getConversationActivityTime(b) - getConversationActivityTime(a));
  return {
    type: 'workspace',
    time: Math.max(updateTime, ...conversations.slice(0, 1).map(getConversationActivityTime)),
    workspaceGroup: { workspace, display_name: getPathBaseName(workspace), conversations },
  };
}

/** Chats that the person has put in order come first; the others follow, the last pinned first. */
function comparePinned(a: Conversation, b: Conversation): number {
  const [orderA, orderB] = [getConversationSortOrder(a), getConversationSortOrder(b)];
  // Lower keys come first, so 1000 stands above 2000.
  if (orderA !== undefined && orderB !== undefined) return orderA - orderB;
  if (orderA !== undefined) return -1;
  if (orderB !== undefined) return 1;
  // A missing or unreadable pinned_at counts as 0, which puts the chat last and keeps NaN out of
  // the comparison.
  return (Number(b.extra.pinned_at) || 0) - (Number(a.extra.pinned_at) || 0);
}
