/*
 * Holds what is folded in the history and stores each change. Sections are stored when closed and
 * projects when open, so a section that was never touched starts open. Toggles write to storage
 * and then notify, through the store for sections and a page event for projects, and useFolding
 * picks up both.
 */
import { useEffect, useMemo, useRef } from 'react';
import { readStoredTexts, setStoredText } from '../../../base/platform/local-storage.ts';
import { createStore, useStore } from '../../../base/react/store.ts';
import { broadcastExpandedWorkspaces, readExpandedWorkspaces, useExpandedWorkspaces } from '../expanded-workspaces.ts';
import { splitTimeline, type TimelineSection } from '../grouping.ts';
import type { Folding, HeadingRow, SectionKey } from './rows.ts';

const COLLAPSED_SECTIONS_STORAGE_KEY = 'grouped-history-collapsed-sections';

const collapsed = createStore(readStoredTexts(COLLAPSED_SECTIONS_STORAGE_KEY));

/** What is open in the history. All projects are, unless some were stored as open; those that are gone are forgotten. */
export function useFolding(timelineSections: readonly TimelineSection[]): Folding {
  const collapsedSections = useStore(collapsed);
  const expandedWorkspaces = useExpandedWorkspaces();
  const hasSeenProjects = useRef(false);

  useEffect(() => {
    const workspaces = splitTimeline(timelineSections).groups.map(({ workspace }) => workspace);
    // Without this, a history that is still empty would wipe the stored paths.
    if (workspaces.length === 0) return;
    const stored = readExpandedWorkspaces();
    // With nothing stored and projects A and B, both open at first. If both are closed later, the
    // stored list is empty again, but the ref is set, so they stay closed until the component is
    // mounted anew.
    const opensAll = !hasSeenProjects.current && stored.length === 0;
    hasSeenProjects.current = true;
    const next = opensAll ? workspaces : stored.filter((path) => workspaces.includes(path));
    // The filter only removes paths, so an equal length means nothing changed and no event is
    // needed.
    if (next.length !== stored.length) broadcastExpandedWorkspaces(next);
  }, [timelineSections]);

  // Keeps the same object until one of the lists changes, so it can serve as a dependency.
  return useMemo(() => ({ collapsedSections, expandedWorkspaces }), [collapsedSections, expandedWorkspaces]);
}

export function toggleHeading(row: HeadingRow): void {
  if (row.kind === 'project') setWorkspaceOpen(row.group.workspace, !row.isOpen);
  else setSectionOpen(row.section, !row.isOpen);
}

export function setSectionOpen(section: SectionKey, isOpen: boolean): void {
  // The list names closed sections, hence the negation.
  collapsed.set(setStoredText(COLLAPSED_SECTIONS_STORAGE_KEY, section, !isOpen));
}

export function setWorkspaceOpen(workspace: string, isOpen: boolean): void {
  // Starts from storage rather than from a drawn state, so changes made since the last draw are
  // kept.
  broadcastExpandedWorkspaces(withMember(readExpandedWorkspaces(), workspace, isOpen));
}

function withMember(list: string[], member: string, isMember: boolean): string[] {
  // Adding a present member or removing an absent one changes nothing, which keeps duplicates out.
  if (list.includes(member) === isMember) return list;
  return isMember ? [...list, member] : list.filter((other) => other !== member);
}
