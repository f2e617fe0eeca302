/*
 * Turns the grouped history and its folding state into flat rows, and answers where a conversation
 * belongs and which headings apply at a scroll position. Own rows carry their section, and their
 * project where they have one, so a heading is found from a row without walking back through the
 * list. Building and locating split the timeline with the same function, so they agree on what
 * belongs to a project.
 */
import type { ReactNode } from 'react';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { type GroupedHistory, splitTimeline, type WorkspaceGroup } from '../grouping.ts';

export type SectionKey = 'pinned' | 'projects' | 'conversations';

interface Place {
  section: SectionKey;
  group?: WorkspaceGroup;
}

/** A row that somebody else draws. */
export interface GuestRow {
  key: string;
  draw(tabIndex: number): ReactNode;
}

/** The history is drawn as one flat list, so that only the rows in view need to exist. */
export type HistoryRow = OwnRow | (GuestRow & Partial<Place> & { kind: 'guest' });

type OwnRow = Place & { key: string } & (
    | { kind: 'section'; isOpen: boolean; conversations: readonly Conversation[] }
    | { kind: 'project'; isOpen: boolean; group: WorkspaceGroup }
    | { kind: 'conversation'; conversation: Conversation }
  );

export type HeadingRow = Exclude<OwnRow, { kind: 'conversation' }>;

/**
 * The two lists have opposite defaults: a section is open unless it is listed here, a project is
 * closed unless it is listed.
 */
export interface Folding {
  collapsedSections: readonly string[];
  expandedWorkspaces: readonly string[];
}

export function conversationRowKey(id: string): string {
  return `c-${id}`;
}

export function buildHistoryRows(
  history: GroupedHistory,
  folding: Folding,
  afterPinned: readonly GuestRow[] = [],
): HistoryRow[] {
  const { groups, singles } = splitTimeline(history.timelineSections);
  const expanded = new Set(folding.expandedWorkspaces);

  // The content is passed in for projects, whose rows are headings with their members, while the
  // heading still receives the plain list of all conversations below it.
  function toSection(
    section: SectionKey,
    conversations: readonly Conversation[],
    content = toRows(conversations, { section }),
  ): HistoryRow[] {
    // Content is looked at before folding: an empty section loses its heading, while a folded one
    // with content keeps it and drops only the rows below.
    if (content.length === 0) return [];
    const isOpen = !folding.collapsedSections.includes(section);
    return [{ kind: 'section', key: `section-${section}`, section, isOpen, conversations }, ...(isOpen ? content : [])];
  }

  function toProject(group: WorkspaceGroup): HistoryRow[] {
    const place = { section: 'projects', group } as const;
    const isOpen = expanded.has(group.workspace);
    const members = isOpen ? toRows(group.conversations, place) : [];
    return [{ kind: 'project', key: `project-${group.workspace}`, isOpen, ...place }, ...members];
  }

  // The guest rows stand between the pinned section and the projects even when nothing is pinned,
  // and no folding hides them.
  return [
    ...toSection('pinned', history.pinnedConversations),
    ...afterPinned.map((row) => ({ ...row, kind: 'guest' as const })),
    ...toSection(
      'projects',
      groups.flatMap(({ conversations }) => conversations),
      groups.flatMap(toProject),
    ),
    ...toSection('conversations', singles),
  ];
}

/**
 * The pinned list is searched first, so a conversation that is also in the timeline is placed
 * among the pinned. An unknown id gives undefined.
 */
export function locateConversation(id: string, history: GroupedHistory): Place | undefined {
  const holds = (conversations: readonly Conversation[]) => conversations.some((other) => other.id === id);
  if (holds(history.pinnedConversations)) return { section: 'pinned' };
  const { groups, singles } = splitTimeline(history.timelineSections);
  const group = groups.find(({ conversations }) => holds(conversations));
  if (group) return { section: 'projects', group };
  return holds(singles) ? { section: 'conversations' } : undefined;
}

/** What sticks above the list: the label of the section at the upper edge, then the header of the project below that label. */
export function findHeadings(rows: readonly HistoryRow[], topIndex: number): HeadingRow[] {
  // The section label covers the row at the upper edge, so the project is read one row lower. With
  // the projects label at 0, the open project A at 1 and topIndex 0, both headings are returned.
  // Past the end of the list both values are undefined and match no heading.
  const section = rows[topIndex]?.section;
  const group = rows[topIndex + 1]?.group;
  return rows.filter((row): row is HeadingRow => {
    if (row.kind === 'section') return row.section === section;
    return row.kind === 'project' && row.isOpen && row.group === group;
  });
}

function toRows(conversations: readonly Conversation[], place: Place): HistoryRow[] {
  return conversations.map((conversation) => ({
    kind: 'conversation',
    key: conversationRowKey(conversation.id),
    conversation,
    ...place,
  }));
}
